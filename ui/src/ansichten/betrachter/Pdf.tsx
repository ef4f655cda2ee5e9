// The order matters: the viewer takes the library from the place where that puts itself.
import * as pdfjs from "pdfjs-dist";
import { EventBus, PDFLinkService, PDFViewer } from "pdfjs-dist/web/pdf_viewer.mjs";
import arbeiter from "pdfjs-dist/build/pdf.worker.min.mjs?url";
import { useEffect, useRef, useState } from "react";
import { zahl } from "../../grund/text";
import { neuGetippt } from "../../teile/Feld";
import { alsBytes } from "../../grund/bytes";
import { GROESSTER, KLEINSTER, Werkzeuge, Zoom } from "./Werkzeuge";
import "./Pdf.css";

/** Where vite puts what only some documents need. */
const beigabe = (ordner: string) => new URL(`pdf/${ordner}/`, document.baseURI).href;

const PASSEND = "page-width";

/** In pixels. A file of a few bytes can ask for a picture that fills the memory; larger ones are left out. */
const BILD_HOECHSTENS = 2 ** 27;

/** Each costs time and memory, and a small file can have any number of them. */
const SEITEN_HOECHSTENS = 10_000;

/**
 * The file is read beside the window, by a worker that is gone as soon as nobody needs the file any more, whatever
 * it is doing. `onZuviel`: showing the file would fill the memory.
 */
function oeffne(daten: string, onZuviel: () => void) {
  const port = new Worker(arbeiter, { type: "module" });
  port.addEventListener("message", ({ data }) => data === "zuviel" && onZuviel());
  const aufgabe = pdfjs.getDocument({
    worker: pdfjs.PDFWorker.create({ port }),
    data: alsBytes(daten),
    cMapUrl: beigabe("zeichen"),
    standardFontDataUrl: beigabe("schriften"),
    wasmUrl: beigabe("bilder"),
    iccUrl: beigabe("farben"),
    useWorkerFetch: false,
    enableXfa: false,
    maxImageSize: BILD_HOECHSTENS,
  });
  // The library lets go of its memory only when the worker says goodbye; one that hangs never does.
  const schliesse = () => {
    const frist = setTimeout(() => port.terminate(), 1000);
    void aufgabe.destroy().finally(() => {
      clearTimeout(frist);
      port.terminate();
    });
  };
  return { aufgabe, schliesse };
}

/** The first page as a small picture that is at most `mass` pixels high and wide, unless that takes too long. */
export async function ersteSeite(daten: string, mass: number, frist: number): Promise<HTMLCanvasElement> {
  let gibAuf = () => {};
  const zuviel = new Promise<never>((_, gescheitert) => {
    gibAuf = () => gescheitert(new Error("Zu aufwendig"));
  });
  const uhr = setTimeout(gibAuf, frist);
  const { aufgabe, schliesse } = oeffne(daten, gibAuf);
  const zeichne = async () => {
    const seite = await (await aufgabe.promise).getPage(1);
    const { width, height } = seite.getViewport({ scale: 1 });
    const viewport = seite.getViewport({ scale: mass / Math.max(width, height) });
    const canvas = document.createElement("canvas");
    canvas.width = Math.max(1, Math.round(viewport.width));
    canvas.height = Math.max(1, Math.round(viewport.height));
    await seite.render({ canvas, viewport }).promise;
    return canvas;
  };
  try {
    return await Promise.race([zeichne(), zuviel]);
  } finally {
    clearTimeout(uhr);
    schliesse();
  }
}

/** The pages of a PDF. They are drawn when they come into view, as sharp as the zoom asks for. */
export function Pdf({ daten, onKlage }: { daten: string; onKlage: (text: string) => void }) {
  const rahmen = useRef<HTMLDivElement>(null);
  const betrachter = useRef<PDFViewer>(null);
  const [seite, setSeite] = useState(1);
  const [seiten, setSeiten] = useState(0);
  const [zoom, setZoom] = useState(1);
  const [eingepasst, setEingepasst] = useState(true);
  const klage = useRef(onKlage);
  klage.current = onKlage;

  useEffect(() => {
    const eventBus = new EventBus();
    const linkService = new PDFLinkService({ eventBus, externalLinkTarget: 2, externalLinkRel: "noopener" });
    const viewer = new PDFViewer({
      container: rahmen.current!,
      eventBus,
      linkService,
      imageResourcesPath: beigabe("marken"),
      annotationMode: pdfjs.AnnotationMode.ENABLE,
      removePageBorders: true,
    });
    betrachter.current = viewer;
    linkService.setViewer(viewer);
    eventBus.on("pagesinit", () => {
      viewer.currentScaleValue = rahmen.current!.clientWidth > 1100 ? "auto" : PASSEND;
      rahmen.current!.focus();
    });
    eventBus.on("pagechanging", ({ pageNumber }: { pageNumber: number }) => setSeite(pageNumber));
    eventBus.on("scalechanging", ({ scale, presetValue }: { scale: number; presetValue?: string }) => {
      setZoom(scale);
      setEingepasst(Boolean(presetValue));
    });
    const { aufgabe, schliesse } = oeffne(daten, () =>
      klage.current("Das PDF ist für die Vorschau zu aufwendig gezeichnet."),
    );
    const mitErsterSeite = aufgabe.promise.then((d) => d.getPage(1).then(() => d));
    mitErsterSeite.then(
      (dokument) => {
        if (dokument.numPages > SEITEN_HOECHSTENS)
          return klage.current(
            `Das PDF hat ${zahl(dokument.numPages)} Seiten. Die Vorschau zeigt höchstens ${zahl(SEITEN_HOECHSTENS)}.`,
          );
        viewer.setDocument(dokument);
        linkService.setDocument(dokument);
        setSeiten(dokument.numPages);
      },
      (grund: unknown) => {
        if (aufgabe.destroyed) return;
        const kennwort = grund instanceof Error && grund.name === "PasswordException";
        klage.current(kennwort ? "Das PDF ist mit einem Kennwort geschützt." : "Das PDF ist beschädigt.");
      },
    );
    const groesse = new ResizeObserver(() => {
      const wert = viewer.currentScaleValue;
      if (viewer.pdfDocument && isNaN(Number(wert))) viewer.currentScaleValue = wert;
    });
    groesse.observe(rahmen.current!);
    const rad = (e: WheelEvent) => {
      if (!e.ctrlKey) return;
      e.preventDefault();
      const kasten = rahmen.current!.getBoundingClientRect();
      viewer.updateScale({
        scaleFactor: Math.exp(-e.deltaY / 400),
        drawingDelay: 200,
        origin: [e.clientX - kasten.left, e.clientY - kasten.top],
      });
    };
    const fenster = rahmen.current!;
    fenster.addEventListener("wheel", rad, { passive: false });
    return () => {
      fenster.removeEventListener("wheel", rad);
      groesse.disconnect();
      viewer.setDocument(null as never);
      schliesse();
    };
  }, [daten]);

  const setze = (neu: number) =>
    (betrachter.current!.currentScale = Math.min(GROESSTER, Math.max(KLEINSTER, neu)));
  return (
    <>
      <Werkzeuge>
        {seiten > 0 && (
          <>
            <Seitenzahl
              seite={seite}
              seiten={seiten}
              onSeite={(nummer) => (betrachter.current!.currentPageNumber = nummer)}
            />
            <Zoom
              zoom={zoom}
              onZoom={setze}
              eingepasst={eingepasst}
              onEinpassen={() => (betrachter.current!.currentScaleValue = PASSEND)}
            />
          </>
        )}
      </Werkzeuge>
      <div className="qd-pdf">
        <div ref={rahmen} tabIndex={0} data-fokus>
          <div className="pdfViewer" />
        </div>
      </div>
    </>
  );
}

function Seitenzahl({
  seite,
  seiten,
  onSeite,
}: {
  seite: number;
  seiten: number;
  onSeite: (nummer: number) => void;
}) {
  const [text, setText] = useState<string | null>(null);
  const gehe = () => {
    const nummer = Number(text);
    if (Number.isInteger(nummer) && nummer >= 1 && nummer <= seiten) onSeite(nummer);
    setText(null);
  };
  return (
    <label className="qd-seitenzahl">
      <input
        aria-label="Seite"
        inputMode="numeric"
        value={text ?? seite}
        {...neuGetippt}
        onChange={(e) => setText(e.currentTarget.value)}
        onBlur={() => text !== null && gehe()}
        onKeyDown={(e) => e.key === "Enter" && gehe()}
      />
      / {seiten}
    </label>
  );
}
