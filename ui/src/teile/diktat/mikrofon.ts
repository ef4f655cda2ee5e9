import { Ablehnung } from "../../aufruf";

/** Samples a second; the speech model hears no others. */
const RATE = 16_000;

export interface Aufnahme {
  /** How loud it is right now, from 0 to 1. */
  pegel(): number;
  /** Ends it, lets go of the microphone and answers the bytes of a WAV file. */
  beende(): number[];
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
    // Not every browser makes each of them an Error.
    const grund = GRUENDE[(e as { name: string }).name];
    throw grund ? new Ablehnung(grund) : e;
  }
  strom.getAudioTracks()[0]!.onended = onAbriss;

  // Made while it arrives: three minutes at once would hold up the page.
  const bytes: number[] = [];
  let pegel = 0;
  // One channel, whatever the microphone has.
  const aufnehmer = new AudioWorkletNode(kontext, "aufnehmer", {
    numberOfOutputs: 0,
    channelCount: 1,
    channelCountMode: "explicit",
  });
  aufnehmer.port.onmessage = ({ data }: MessageEvent<Float32Array>) => {
    for (const x of data) {
      const wert = Math.max(-1, Math.min(1, x)) * 32_767;
      bytes.push(wert & 255, (wert >> 8) & 255);
    }
    const staerke = Math.sqrt(data.reduce((summe, x) => summe + x * x, 0) / data.length);
    // Ears hear ratios: -50 dB and less is silence, -10 dB loud speech. It falls more slowly than it rises.
    pegel = Math.max(pegel * 0.97, Math.min(1, Math.max(0, (20 * Math.log10(staerke + 1e-9) + 50) / 40)));
  };
  kontext.createMediaStreamSource(strom).connect(aufnehmer);
  return {
    pegel: () => pegel,
    beende() {
      lassLos();
      return wavKopf(bytes.length).concat(bytes);
    },
  };
}

/** What stands before the samples in a WAV file of one channel with 16 bits. */
function wavKopf(laenge: number): number[] {
  const wort = (text: string) => [...text].map((c) => c.charCodeAt(0));
  const zahl = (wert: number, bytes = 4) => Array.from({ length: bytes }, (_, i) => (wert >>> (8 * i)) & 255);
  return [
    ...[...wort("RIFF"), ...zahl(36 + laenge), ...wort("WAVEfmt "), ...zahl(16)],
    ...[...zahl(1, 2), ...zahl(1, 2), ...zahl(RATE), ...zahl(2 * RATE), ...zahl(2, 2), ...zahl(16, 2)],
    ...[...wort("data"), ...zahl(laenge)],
  ];
}
