const NAMES = ['C', 'C♯', 'D', 'D♯', 'E', 'F', 'F♯', 'G', 'G♯', 'A', 'A♯', 'B'];

/** With the middle C, 60, as C4. */
export const pitchName = (pitch: number): string => `${NAMES[((pitch % 12) + 12) % 12]}${Math.floor(pitch / 12) - 1}`;

const STEPS: Record<string, number> = { c: 0, d: 2, e: 4, f: 5, g: 7, a: 9, b: 11 };

/** The pitch of a plain name, such as `f#3` or `Bb-1`. */
export function pitchOfName(name: string): number | undefined {
  const [, letter, sign, octave] = /^([a-g])([#b]?)(-?\d)$/i.exec(name) ?? [];
  if (!letter) return undefined;
  return STEPS[letter.toLowerCase()]! + (sign === '#' ? 1 : sign === 'b' ? -1 : 0) + 12 * (Number(octave) + 1);
}

/** The physical keys that play notes, from the middle C up, a semitone each. */
const TYPING_KEYS: readonly string[] = [
  ...[...'AWSEDFTGYHUJKOLP'].map((letter) => `Key${letter}`),
  'Semicolon',
  'Quote',
];

/** The pitch that a key plays in music typing; null for a key that plays none. */
export function pitchOfTypingKey(code: string, octave = 0): number | null {
  const step = TYPING_KEYS.indexOf(code);
  const pitch = 60 + 12 * octave + step;
  return step < 0 || pitch < 0 || pitch > 127 ? null : pitch;
}
