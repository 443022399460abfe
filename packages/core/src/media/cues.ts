import { parseClock } from './clock.ts';

/** A text and the seconds between which it shows. */
export interface Cue {
  start: number;
  end: number;
  text: string;
}

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', nbsp: ' ', lrm: '', rlm: '' };
const MARKUP = /<\/?(?:[ibucv]|font|lang|ruby|rt|span)(?:[.\s][^<>]*)?>|<[\d:.]+>|\{\\[^{}]*\}/gi;
/** Some write a colon before the hundredths. Lyrics know no hours. */
const HUNDREDTHS = /^(\d+:\d+):(\d+)$/;
/** Seconds for the last line of lyrics, which has no end. */
const LAST_LINE = 10;

const plain = (text: string): string =>
  text
    .replace(MARKUP, '')
    .replace(/&([a-z]+);/g, (written, name) => (Object.hasOwn(ENTITIES, name) ? ENTITIES[name]! : written))
    .replace(/&#(\d{1,6});/g, (_, code) => String.fromCodePoint(Number(code)))
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
    .join('\n');

/** SubRip and WebVTT. */
const timedBlocks = (text: string): Cue[] =>
  text.split(/\n(?:[^\S\n]*\n)+/).flatMap((block) => {
    const lines = block.split('\n');
    const at = lines.findIndex((line) => line.includes('-->'));
    const [from = '', to = ''] = lines[at]?.split('-->') ?? [];
    const end = parseClock(to.trim().split(/\s/)[0] ?? '');
    return at < 0 ? [] : [{ start: parseClock(from), end, text: lines.slice(at + 1).join('\n') }];
  });

/** SubStation Alpha, without its styles and drawings. */
const dialogue = (text: string): Cue[] =>
  [...text.matchAll(/^Dialogue:(.*)$/gm)].map(([, line = '']) => {
    const fields = line.split(',');
    const written = fields.slice(9).join(',');
    const words = written.replace(/\{[^{}]*\}/g, '').replace(/\\[Nn]/g, '\n');
    return {
      start: parseClock(fields[1] ?? ''),
      end: parseClock(fields[2] ?? ''),
      text: /\\p[1-9]/.test(written) ? '' : words.replaceAll('\\h', ' '),
    };
  });

/** Lyrics: a line lasts until the next one. */
function lyrics(text: string): Cue[] {
  const lines = [...text.matchAll(/^((?:\[[\d:.]+\])+)(.*)$/gm)]
    .flatMap(([, times = '', words = '']) =>
      times
        .slice(1, -1)
        .split('][')
        .map((time) => ({ start: parseClock(time.replace(HUNDREDTHS, '$1.$2')), text: words })),
    )
    .filter(({ start }) => Number.isFinite(start))
    .sort((a, b) => a.start - b.start);
  return lines.map((line, at) => {
    let next = at + 1;
    while (lines[next]?.start === line.start) next++;
    return { ...line, end: lines[next]?.start ?? line.start + LAST_LINE };
  });
}

/** The cues of a subtitle file by their start, as plain text. What can't be read is left out. */
export function parseCues(file: string): Cue[] {
  const text = file.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n');
  const read = /^\[Events\]/im.test(text) ? dialogue : text.includes('-->') ? timedBlocks : lyrics;
  const timed = read(text)
    .filter(({ start, end }) => Number.isFinite(start + end))
    .sort((a, b) => a.start - b.start);
  const cues: Cue[] = [];
  for (const { start, end, text: written } of timed) {
    const lines = plain(written).split('\n');
    // Rolling captions repeat the line before them.
    if (lines.length > 1 && lines[0] === cues.at(-1)?.text.split('\n').at(-1)) lines.shift();
    if (lines[0]) cues.push({ start, end: Math.max(start, end), text: lines.join('\n') });
  }
  return cues;
}

const textOf = (cues: readonly Cue[]): string => [...new Set(cues.map(({ text }) => text))].join('\n');

/** What shows at a moment; cues that overlap stand below each other. */
export const cueTextAt = (cues: readonly Cue[], time: number): string =>
  textOf(cues.filter(({ start, end }) => start <= time && time < end));

/** What shows from one moment to another. */
export const cueTextBetween = (cues: readonly Cue[], from: number, to: number): string =>
  textOf(cues.filter(({ start, end }) => start < to && from < end));
