import {
  type Card,
  cardPath,
  cardToMarkdown,
  type MindMap,
  mapPath,
  mapToJson,
  setMetaToJson,
} from '@lumivane/core/formats';
import { createSandbox, type Sandbox } from '../tests/harness/index.ts';

const CARDS = 100;
const WORDS = 'Notes of many years, kept as plain files in one folder. 多年的笔记，都在一个文件夹里。'.repeat(12);

const cardOf = (set: string, at: number): Card => ({
  id: `card${at}`,
  set,
  kind: 'excerpt',
  title: `Card ${at} of ${set}`,
  excerpt: `${WORDS}\n\n${WORDS}`,
  note: `${WORDS}`,
  color: 'yellow',
  tags: ['reading', `chapter ${at % 12}`],
  source: 'sources/Collected papers.pdf',
  anchor: { type: 'pdf', page: at + 1, rects: [[0.1, 0.2, 0.3, 0.04]], quote: 'Notes of many years' },
  created: '2026-01-05T09:30:00.000Z',
  updated: '2026-02-07T10:00:00.000Z',
});

/** A sandbox whose library has so many sets, "Set 0" and on, each with a map of 100 cards of 4 kB. */
export function sandboxWithSets(sets: number): Sandbox {
  const sandbox = createSandbox();
  for (let number = 0; number < sets; number++) {
    const set = `Set ${number}`;
    const cards = Array.from({ length: CARDS }, (_, at) => cardOf(set, at));
    const node = (at: number) => ({ node: `node${at}`, card: `${set}/card${at}`, children: [] });
    const map: MindMap = {
      id: 'overview',
      set,
      title: 'Overview',
      root: { ...node(0), children: cards.slice(1).map((_, at) => node(at + 1)) },
    };
    const created = '2026-01-05T09:30:00.000Z';
    const files: [string, string][] = [
      [`${set}/.set.json`, setMetaToJson({ name: set, created, opened: created })],
      [mapPath(map), mapToJson(map)],
      ...cards.map((card): [string, string] => [cardPath(card), cardToMarkdown(card)]),
    ];
    sandbox.write(Object.fromEntries(files.map(([path, text]) => [`data/Library/${path}`, text])));
  }
  return sandbox;
}
