import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { THIS_COMPUTER } from '@lumivane/core/conversations';
import { parseJson } from '@lumivane/core/formats';
import { getFolder } from '@lumivane/runtime';
import { saveFile } from '../save/index.ts';

/** So many messages are remembered beyond the run. */
const MOST_REMEMBERED = 1000;
/** The disk may be full. */
const RETRY_PAUSE = 1000;

const isPlace = (entry: unknown): entry is [id: string, device: string] =>
  Array.isArray(entry) && entry.length === 2 && entry.every((text) => typeof text === 'string');

/** Remembers into which device's message box each message went that nobody has said, so that only one has it. */
export function createBoxes() {
  const boxes = new Map<string, string>();
  const file = () => join(getFolder('userData'), 'unsent.json');
  let recalled: Promise<void> | undefined;

  async function read(): Promise<void> {
    const stored = parseJson(await readFile(file(), 'utf8').catch(() => ''));
    // Earlier versions have remembered only the messages of this computer.
    const places = (Array.isArray(stored) ? stored : []).map((each) => [each, THIS_COMPUTER].flat().slice(0, 2));
    for (const place of places) if (isPlace(place) && !boxes.has(place[0])) boxes.set(...place);
  }
  const recallBoxes = (): Promise<void> => (recalled ??= read());

  let retry: ReturnType<typeof setTimeout> | undefined;

  /** Resolves when the disk has it, or can't take it yet. */
  async function keepBoxes(): Promise<void> {
    await recallBoxes();
    clearTimeout(retry);
    await saveFile(file(), JSON.stringify([...boxes].slice(-MOST_REMEMBERED))).catch(() => {
      clearTimeout(retry);
      retry = setTimeout(keepBoxes, RETRY_PAUSE).unref();
    });
  }

  return { boxes, recallBoxes, keepBoxes };
}
