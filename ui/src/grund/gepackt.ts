// The program packs long answers.

export const istGepackt = (antwort: Response) => antwort.headers.get("Content-Type") === "application/zlib";

export const entpackt = (inhalt: Blob | ReadableStream<Uint8Array<ArrayBuffer>>): Response =>
  new Response(
    (inhalt instanceof Blob ? inhalt.stream() : inhalt).pipeThrough(new DecompressionStream("deflate")),
  );
