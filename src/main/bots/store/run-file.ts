import type { RunCheckpoint, RunFile, RunHead } from '@lumivane/ai/bots/ports';
import type { Message } from '@lumivane/ai/messages';
import { isRecord } from '@lumivane/core/formats';
import type { Writing } from '../../save/index.ts';
import { inFolder } from './files.ts';

/** What makes a run long: its instructions, and then the conversation. */
type Said = string | Message;

/**
 * The last of the lines that were stored at once: the run without what was said. That stands in the lines before, one for
 * each message, and follows the first `keeps` of what earlier ones said.
 */
interface Row extends Omit<RunFile, 'checkpoint'> {
  keeps: number;
  checkpoint?: Omit<RunCheckpoint, 'systemPrompt' | 'messages'>;
}

const isRow = (line: unknown): line is Row => isRecord(line) && isRecord(line.run);

/** What a crash has torn stands behind the last line feed. */
const wholeLines = (text: string): string[] => text.split('\n').slice(0, -1);

/** The run as it was stored last. Throws when the file is damaged. */
export function runIn(text: string): RunFile | null {
  const said: Said[] = [];
  let news: Said[] = [];
  let last: Row | undefined;
  for (const line of wholeLines(text).map((line): unknown => JSON.parse(line))) {
    if (!isRow(line)) {
      news.push(line as Said);
      continue;
    }
    if (line.keeps > said.length) throw new Error('lines are missing');
    said.splice(line.keeps, said.length, ...news);
    news = [];
    last = line;
  }
  if (!last) return null;
  const { keeps: _counted, checkpoint, ...file } = last;
  const [systemPrompt, ...messages] = said as [string, ...Message[]];
  return { ...file, ...(checkpoint && { checkpoint: { ...checkpoint, systemPrompt, messages } }) };
}

/** The same without what was said, which is not looked at. */
export function headIn(text: string): RunHead | null {
  for (const line of wholeLines(text).reverse()) {
    const row: unknown = JSON.parse(line);
    if (!isRow(row)) continue;
    const { keeps: _counted, checkpoint, ...file } = row;
    return { ...file, hasCheckpoint: checkpoint !== undefined };
  }
  return null;
}

/** Up to this length a file only grows, also where its first lines were short. */
const SHORT = 1024 * 1024;

interface Written {
  said: readonly Said[];
  length: number;
  /** A longer file is written anew, without what nobody needs any more. */
  longest: number;
}

/** Writes runs to files of their own. Each time only what is new is added, if this process has written the rest. */
export function createRunFiles(short = SHORT) {
  const written = new Map<string, Written>();

  return {
    async write({ append, save }: Writing, path: string, { checkpoint, ...file }: RunFile): Promise<void> {
      const { systemPrompt = '', messages = [], ...rest } = checkpoint ?? {};
      const said = checkpoint ? [systemPrompt, ...messages] : [];
      const former = written.get(path);
      // After a failure nobody knows what the file holds.
      written.delete(path);
      // A message never changes: another one takes its place.
      const goesOn = former !== undefined && former.length < former.longest;
      const changed = goesOn ? said.findIndex((one, at) => one !== former.said[at]) : 0;
      const keeps = changed < 0 ? said.length : changed;
      const row = { ...file, keeps, ...(checkpoint && { checkpoint: rest }) };
      const lines = [...said.slice(keeps), row].map((line) => JSON.stringify(line));
      const added = lines.reduce((length, line) => length + line.length + 1, 0);
      if (goesOn) await append(path, lines);
      else await inFolder(path, () => save(path, `${lines.join('\n')}\n`, { mode: null }));
      // A run that waits may do so for days, and its conversation needn't stay in memory.
      if (file.run.status !== 'running') return;
      written.set(path, {
        said,
        length: goesOn ? former.length + added : added,
        longest: goesOn ? former.longest : Math.max(short, 2 * added),
      });
    },
    forget: (path: string): void => void written.delete(path),
  };
}
