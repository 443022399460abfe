import { newId } from '@lumivane/core/formats';
import type { WidgetRecord } from './items.ts';

/** Something about to go on a board. `out` names the conversation's output, which a board shows only once. */
export type StagedOutput =
  | { kind: 'widget' | 'html'; out: string; snap: WidgetRecord }
  | { kind: 'image'; out?: string; name: string; blob?: Blob; path?: string }
  | { kind: 'html-file' | 'file'; out: string; name: string; path: string };

const MOST_STAGED = 16;
const staged = new Map<string, StagedOutput>();

/** Gives the id by which a page request or a drag can name it. */
export function stageForBoard(output: StagedOutput): string {
  const id = `staged:${newId()}`;
  staged.set(id, output);
  if (staged.size > MOST_STAGED) staged.delete(staged.keys().next().value!);
  return id;
}

export const findStaged = (id: string): StagedOutput | undefined => staged.get(id);

/** None for an address that lasts no longer than the page. A project's pictures get a new `v` whenever they show. */
export const pictureOut = (address: string): string | undefined =>
  /^(?:blob|data):/.test(address) ? undefined : `img:${address.replace(/\?v=\d+$/, '')}`;
