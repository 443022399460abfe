/*
 * Runs the search against a real library thread in a sandbox, with the model switched off, so that
 * keywords alone must find the cards. It follows one library through a first reading, a new card
 * and the violent end of its thread.
 */
import { Worker } from 'node:worker_threads';
import type { SemStatus } from '@lumivane/core/channels';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createSandbox } from '../../../tests/harness/index.ts';
import { type OpenLibrary, startLibrary } from './library-thread.ts';
import { createSearch } from './search.ts';

const card = (id: string, note: string) => `---\nid: ${id}\ntitle: Card\n---\n\n${note}\n`;
const never = () => Promise.reject(new Error('not installed'));

it('finds what was edited a moment ago, and reads all anew when its thread has crashed', async () => {
  const sandbox = createSandbox();
  const write = (id: string, note: string) =>
    sandbox.write({ [`data/Library/A/cards/${id}.md`]: card(id, note), 'data/Library/A/.set.json': '{}' });
  write('a', 'apple');
  // The calls to `unref` stand for the threads started: they are counted at the end, and the first
  // one's context gives the test its worker.
  const threads = vi.spyOn(Worker.prototype, 'unref');
  const settings = { enabled: false, installed: false, images: true };
  const status = { ...settings, unreadable: [], stats: {} } as unknown as SemStatus;
  let open: OpenLibrary | undefined;
  const library = () =>
    (open ??= startLibrary(
      { root: sandbox.library, data: sandbox.path('data'), cache: sandbox.path('cache'), lang: 'zh', settings },
      {
        ...{ device: () => 'here', report() {}, wrote() {}, read: never, ensure: never, texts: never, images: never },
        // Forgetting the lost library makes the next call of `library` start a new thread.
        lost: () => (open = undefined),
      },
    ));
  onTestFinished(() => open?.close());
  const helper = { ensure: never, texts: never };
  const { semanticSearch } = createSearch({ library, helper, status, examined: Promise.resolve(), changed() {} });
  const find = async (word: string) => (await semanticSearch(word, {})).hits.map(({ id }) => id);

  expect(await find('apple')).toEqual(['card:A/a#0']);
  write('b', 'apple');
  open!.tell('touch', ['A/cards/b.md']);
  expect(await find('apple')).toEqual(['card:A/a#0', 'card:A/b#0']);
  // The array is evaluated from left to right, so the search is already under way when its thread
  // is ended. It must still find both cards.
  const [finding] = [find('apple'), (threads.mock.contexts[0] as Worker).terminate()];
  expect(await finding).toHaveLength(2);
  expect(threads).toHaveBeenCalledTimes(2);
});
