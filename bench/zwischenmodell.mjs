import http from "node:http";

/**
 * Stands between the program and the simulated model. `hoere` gets the text of each question; what it gives back, as
 * [status, body, headers], is the answer instead of the model's.
 */
export async function zwischenmodell(model, hoere) {
  const server = http.createServer(async (anfrage, antwort) => {
    const stuecke = [];
    for await (const stueck of anfrage) stuecke.push(stueck);
    const inhalt = Buffer.concat(stuecke);
    const eigene = anfrage.url.endsWith("/chat/completions") && hoere(inhalt.toString());
    if (eigene) {
      const [status, koerper, kopf] = eigene;
      antwort.writeHead(status, { "Content-Type": "application/json", ...kopf });
      return antwort.end(JSON.stringify(koerper));
    }
    const ziel = http.request(
      new URL(anfrage.url, model),
      { method: anfrage.method, headers: { ...anfrage.headers, host: new URL(model).host } },
      (von) => {
        antwort.writeHead(von.statusCode, von.headers);
        von.pipe(antwort);
      },
    );
    ziel.end(inhalt);
  });
  await new Promise((fertig) => server.listen(0, "127.0.0.1", fertig));
  return {
    url: new URL(new URL(model).pathname, `http://127.0.0.1:${server.address().port}`).href,
    schliesse: () => server.close(),
  };
}
