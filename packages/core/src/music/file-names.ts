/** Most file systems take 255 bytes; endings and numbers need some of them. */
const LONGEST_BYTES = 180;

/** A song's or a track's name as a file's, on any system. */
export function fileNameOf(name: string, otherwise: string): string {
  const clean = name
    .replace(/[\u0000-\u001f<>:"/\\|?*]+/g, ' ')
    .replace(/\s+/g, ' ')
    .replace(/^[\s.]+|[\s.]+$/g, '');
  const encoder = new TextEncoder();
  let short = '';
  let bytes = 0;
  for (const character of clean) {
    bytes += encoder.encode(character).length;
    if (bytes > LONGEST_BYTES) break;
    short += character;
  }
  const reserved = /^(con|prn|aux|nul|com\d|lpt\d)$/i.test(short);
  return reserved ? `${short}_` : short.trim() || otherwise;
}
