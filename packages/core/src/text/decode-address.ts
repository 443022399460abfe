const readable = (decode: (text: string) => string) => (text: string) => {
  try {
    return decode(text);
  } catch {
    return text;
  }
};

/** Part of an address with its escaped characters readable; one with wrong escapes stays. */
export const decodeAddress: (text: string) => string = readable(decodeURIComponent);

/** The same for a whole address, in which escaped signs such as `#` and `?` keep their meaning. */
export const decodeWholeAddress: (text: string) => string = readable(decodeURI);
