import { Ablehnung } from "../../aufruf";

/** Samples a second; the speech model hears no others. */
const RATE = 16_000;

export interface Aufnahme {
  /** How loud it is right now, from 0 to 1. */
  pegel(): number;
  /** Ends it and lets go of the microphone. */
  beende(): Float32Array[];
}

const GRUENDE: Record<string, string> = {
  NotAllowedError:
    "Das Mikrofon ist für dieses Programm gesperrt. Bitte in den Systemeinstellungen freigeben.",
  NotFoundError: "Es ist kein Mikrofon da. Bitte eines anschließen und noch einmal versuchen.",
  NotReadableError: "Das Mikrofon antwortet nicht. Vielleicht benutzt es gerade ein anderes Programm.",
};
GRUENDE.OverconstrainedError = GRUENDE.NotFoundError!;

/** `onAbriss` is called when the microphone goes away by itself. */
export async function nimmAuf(onAbriss: () => void): Promise<Aufnahme> {
  const kontext = new AudioContext({ sampleRate: RATE });
  let strom: MediaStream | undefined;
  const lassLos = () => {
    strom?.getTracks().forEach((spur) => spur.stop());
    void kontext.close();
  };
  try {
    strom = await navigator.mediaDevices.getUserMedia({ audio: true });
    await kontext.audioWorklet.addModule(new URL("./aufnehmer.js", import.meta.url).href);
    await kontext.resume();
  } catch (e) {
    lassLos();
    const grund = e instanceof DOMException && GRUENDE[e.name];
    throw grund ? new Ablehnung(grund) : e;
  }
  strom.getAudioTracks()[0]!.onended = onAbriss;

  const stuecke: Float32Array[] = [];
  let pegel = 0;
  // One channel, whatever the microphone has.
  const aufnehmer = new AudioWorkletNode(kontext, "aufnehmer", {
    numberOfOutputs: 0,
    channelCount: 1,
    channelCountMode: "explicit",
  });
  aufnehmer.port.onmessage = ({ data }: MessageEvent<Float32Array>) => {
    stuecke.push(data);
    const staerke = Math.sqrt(data.reduce((summe, x) => summe + x * x, 0) / data.length);
    // Ears hear ratios: -50 dB and less is silence, -10 dB loud speech. It falls more slowly than it rises.
    pegel = Math.max(pegel * 0.97, Math.min(1, Math.max(0, (20 * Math.log10(staerke + 1e-9) + 50) / 40)));
  };
  kontext.createMediaStreamSource(strom).connect(aufnehmer);
  return {
    pegel: () => pegel,
    beende() {
      lassLos();
      return stuecke;
    },
  };
}

/** A WAV file of one channel with 16 bits. */
export function alsWav(stuecke: readonly Float32Array[]): Uint8Array {
  const laenge = 2 * stuecke.reduce((n, s) => n + s.length, 0);
  const datei = new DataView(new ArrayBuffer(44 + laenge));
  const wort = (stelle: number, text: string) =>
    [...text].forEach((c, i) => datei.setUint8(stelle + i, c.charCodeAt(0)));
  wort(0, "RIFF");
  datei.setUint32(4, 36 + laenge, true);
  wort(8, "WAVEfmt ");
  datei.setUint32(16, 16, true);
  datei.setUint16(20, 1, true);
  datei.setUint16(22, 1, true);
  datei.setUint32(24, RATE, true);
  datei.setUint32(28, 2 * RATE, true);
  datei.setUint16(32, 2, true);
  datei.setUint16(34, 16, true);
  wort(36, "data");
  datei.setUint32(40, laenge, true);
  let stelle = 44;
  for (const stueck of stuecke)
    for (const x of stueck) {
      datei.setInt16(stelle, Math.max(-1, Math.min(1, x)) * 32_767, true);
      stelle += 2;
    }
  return new Uint8Array(datei.buffer);
}
