/** An address, or a part of one, with the characters that it writes escaped; as it stands where those are no text. */
export function decodeAddress(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
