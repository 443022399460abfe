/**
 * Reads timed text from three subtitle formats into one list, ordered by start. Lines after a
 * cue's time are gathered until a blank line, while an LRC line carries its times and text
 * together.
 */
export interface SubtitleLine {
  startSeconds: number;
  text: string;
}

const secondsOf = (time: string): number =>
  time
    .replace(',', '.')
    .split(':')
    .reduce((sum, part) => sum * 60 + Number(part), 0);

/** The lines of an SRT, WebVTT or LRC file. */
export function readSubtitles(content: string): SubtitleLine[] {
  const lines = content.replace(/^\uFEFF/, '').split(/\r?\n/);
  const found: SubtitleLine[] = [];
  // The open cue. Without one, plain lines such as counters and headers are passed over.
  let cue: SubtitleLine | undefined;
  for (const line of lines) {
    const [, start] = /^\s*((?:\d+:)?\d+:\d+[.,]\d+)\s*-->/.exec(line) ?? [];
    if (start !== undefined) {
      cue = { startSeconds: secondsOf(start), text: '' };
      found.push(cue);
      continue;
    }
    const times = [...line.matchAll(/\[(\d+:\d+(?:[.:]\d+)?)\]/g)];
    if (times.length > 0) {
      const text = line.replace(/\[[^\]]*\]|<\d+:[^>]*>/g, '').trim();
      for (const [, time] of times) found.push({ startSeconds: secondsOf(time), text });
    } else if (line.trim() === '') cue = undefined;
    else if (cue) cue.text = `${cue.text} ${line.replace(/<[^>]*>/g, '')}`.trim();
  }
  // An LRC line with several times gives several entries, so file order is not time order.
  return found.filter(({ text }) => text !== '').sort((a, b) => a.startSeconds - b.startSeconds);
}
