import { canWrite, curve, Pen, type Point } from './pen.ts';

/** The treble clef, measured in the distance of two lines from the line that it winds around; upwards is positive. */
export const CLEF: Point[] = [
  [-0.2, -0.45],
  [-0.5, 0.05],
  [-0.2, 0.6],
  [0.35, 0.7],
  [0.85, 0.2],
  [0.75, -0.55],
  [0.15, -1],
  [-0.6, -0.85],
  [-1.1, -0.2],
  [-1.05, 0.7],
  [-0.5, 1.6],
  [0.1, 2.3],
  [0.5, 3.1],
  [0.5, 4],
  [0.25, 4.5],
  [-0.05, 4.1],
  [-0.1, 3.2],
  [0.05, 1.8],
  [0.25, 0],
  [0.42, -1.5],
  [0.3, -2.3],
  [-0.15, -2.55],
  [-0.5, -2.2],
  [-0.3, -1.9],
];

const LEFT = 0.08;
const RIGHT = 0.92;
/** Between two lines. */
const SPACE = 0.019;

/** Five lines with a clef; `bottom` is the place of the lowest. */
function staff(pen: Pen, bottom: number): void {
  for (let line = 0; line < 5; line++) pen.line([LEFT, bottom - line * SPACE], [RIGHT, bottom - line * SPACE], 0.0018);
  const [x, y] = [LEFT + 0.045, bottom - SPACE];
  pen.draw(curve(CLEF.map(([dx, dy]): Point => [x + dx * SPACE, y - dy * SPACE])), 0.0035);
}

/** A quarter note, counted in steps from the lowest line. */
function note(pen: Pen, x: number, bottom: number, step: number): void {
  const y = bottom - (step * SPACE) / 2;
  const head = Array.from({ length: 13 }, (_, at): Point => {
    const angle = (at * Math.PI) / 6;
    const [along, up] = [0.0075 * Math.cos(angle), 0.0042 * Math.sin(angle)];
    return [x + along * 0.94 + up * 0.34, y - along * 0.34 + up * 0.94];
  });
  pen.draw(head, 0.0055);
  pen.draw(
    [
      [x - 0.005, y + 0.001],
      [x + 0.005, y - 0.001],
    ],
    0.008,
  );
  const isUp = step < 4;
  pen.line(
    [x + (isUp ? 0.0105 : -0.0105), y],
    [x + (isUp ? 0.0105 : -0.0105), y + (isUp ? -3.4 : 3.4) * SPACE],
    0.0024,
  );
  if (step <= -2) pen.line([x - 0.02, bottom + SPACE], [x + 0.02, bottom + SPACE], 0.0018);
}

const LETTERS = [...'CDEFGAB'];
/** Of middle C, counted in steps from the lowest line. */
const FIRST = -2;
/** Bag, face, cage and beef. */
const RIDDLES = [
  [4, 3, 2],
  [1, 3, 5, 7],
  [5, 3, 2, 0],
  [4, 0, 0, 1],
];

export interface MusicBookWords {
  scale: string;
  riddles: string;
  own: string;
  /** The seven names from C on, with blanks between them, where they aren't those in English. */
  names?: string;
  /** Four words to riddle, each written as those names. */
  words?: string[];
}

function stepsOf(word: string, names: readonly string[]): number[] {
  return word.split(' ').map((name) => {
    if (!names.includes(name)) throw new Error(`No note is called “${name}”`);
    return names.indexOf(name) + FIRST;
  });
}

/** A notebook with the notes and their names, words to spell, and room to write. */
export function musicBook(words: MusicBookWords): string {
  const [first, second] = [new Pen(), new Pen()];
  const names = words.names?.split(' ') ?? LETTERS;
  const isLetters = names.every(canWrite);
  const riddles = words.words?.map((word) => stepsOf(word, names)) ?? RIDDLES;
  // Room for a letter, or for a syllable.
  const blank = isLetters ? 0.018 : 0.029;
  first.type(`### ${words.scale}`, [LEFT, 0.08], 0.84);
  staff(first, 0.27);
  for (let at = 0; at <= names.length; at++) {
    const x = 0.23 + at * 0.087;
    const name = names[at % names.length]!;
    first.color = 'c:black';
    note(first, x, 0.27, at + FIRST);
    first.color = 'c:blue';
    if (isLetters) first.write(name, [x - 0.009, 0.325], 0.028);
    else first.type(`**${name}**`, [x - 0.018, 0.32], 0.08);
  }
  first.color = 'c:black';
  first.type(`### ${words.riddles}`, [LEFT, 0.44], 0.84);
  for (const [row, groups] of [riddles.slice(0, 2), riddles.slice(2)].entries()) {
    const bottom = 0.68 + row * 0.27;
    first.color = 'c:black';
    staff(first, bottom);
    for (const [at, steps] of groups.entries())
      for (const [place, step] of steps.entries()) {
        const x = 0.24 + at * 0.36 + place * 0.075;
        first.color = 'c:black';
        note(first, x, bottom, step);
        first.color = 'c:red';
        first.line([x - blank, bottom + 0.09], [x + blank, bottom + 0.09], 0.002);
      }
  }
  second.type(`### ${words.own}`, [LEFT, 0.08], 0.84);
  for (let row = 0; row < 5; row++) staff(second, 0.34 + row * 0.22);
  const pages = [first, second].map(({ ink, texts }, at) => ({ id: `p${at + 1}`, bg: 'blank', ink, texts }));
  return `${JSON.stringify({ v: 1, aspect: 1.4143, pages, paper: '#fbf5e4' })}\n`;
}
