declare module "hyphenation.de" {
  const muster: {
    /** By their length: pieces of words, one after the other. */
    patterns: Record<number, string>;
  };
  export default muster;
}
