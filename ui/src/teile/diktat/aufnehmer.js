// Runs beside the page, where the sound arrives, and hands it on.
registerProcessor(
  "aufnehmer",
  class extends AudioWorkletProcessor {
    process([eingang]) {
      if (eingang[0]) this.port.postMessage(eingang[0].slice());
      return true;
    }
  },
);
