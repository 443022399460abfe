/**
 * Maps names to ones Windows accepts and back, shifting characters by 0xf000: `:` (0x3a) is stored
 * as U+F03A. Paths are mapped segment by segment, so their separators survive.
 */
const offset = 0xf000;
const stored = (character: string) => String.fromCharCode(offset + character.charCodeAt(0));
const storedFirst = (name: string) => stored(name) + name.slice(1);

const forbidden = /[<>:"\\|?*\u0000-\u001f]/g;
const ending = /[ .]+$/;
const device = /^(?:con|prn|aux|nul|(?:com|lpt)[0-9¹²³])(?:\..*)?$/is;

function toWindows(name: string): string {
  if (name === '' || name === '.' || name === '..') return name;
  // Endings are stored before the device test, so `con.` is no device name any more, while `NUL`
  // gets its first letter stored.
  const allowed = name.replace(forbidden, stored).replace(ending, (run) => [...run].map(stored).join(''));
  return device.test(allowed) ? storedFirst(allowed) : allowed;
}

const fromWindows = (name: string): string =>
  name.replace(/[\uf000-\uf07f]/g, (character) => String.fromCharCode(character.charCodeAt(0) - offset));

const same = (text: string) => text;

/**
 * Library names may hold characters that Windows refuses in file names; there they are stored under others. Paths are
 * relative, library paths with `/`.
 */
export function createDiskNames(windows: boolean) {
  if (!windows) return { toDiskName: same, fromDiskName: same, toDiskPath: same, fromDiskPath: same };
  return {
    toDiskName: toWindows,
    fromDiskName: fromWindows,
    // A backslash is part of a library name and is stored; on the way back it separates.
    toDiskPath: (path: string) => path.split('/').map(toWindows).join('/'),
    fromDiskPath: (path: string) => path.split(/[/\\]/).map(fromWindows).join('/'),
  };
}
