// Nobody has seen what came a moment ago. Who presses then means what was there before.

/** So long somebody needs to see that something has come, in milliseconds. */
const BEMERKT = 500;

/** Whether somebody who presses a key or the mouse at `um` can have seen what stands there since `seit`. */
export const gesehen = (seit: number, um: number): boolean => um - seit > BEMERKT;

/** A slow page learns late of a press, and much may have moved by then. */
const HOECHSTENS = 10;

/** What stood in one place, one after the other. */
export class Vorheriges<T> {
  private alle: { was: T; bis: number }[] = [];

  /** Something else takes its place now. */
  geht(was: T): void {
    this.alle = [...this.alle, { was, bis: performance.now() }].slice(-HOECHSTENS);
  }
  /** Everything moves there, as the user wants it: they look. */
  vergiss(): void {
    this.alle = [];
  }
  /** What somebody has seen there who pressed; nothing when it is what stands there now. */
  fuer({ timeStamp }: Event): T | undefined {
    return this.alle.find((v) => !gesehen(v.bis, timeStamp))?.was;
  }
}
