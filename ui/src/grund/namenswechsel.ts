/** Follows what gets another name, for whoever still knows it by an earlier one. */
export class Namenswechsel {
  private readonly danach = new Map<string, string>();

  heute(name: string): string {
    const neu = this.danach.get(name);
    return neu === undefined ? name : this.heute(neu);
  }

  merke(alt: string, neu: string): void {
    if (alt === neu) return;
    // Something can come back to a name that it had before.
    this.danach.delete(neu);
    this.danach.set(alt, neu);
  }
}
