/*
 * Checks that a failed switch to another library leaves the search usable. The modules around the
 * service are mocked, and `ports` is what they share: the test sets the folders there and calls
 * the callbacks that the service registered.
 */
import { Worker } from 'node:worker_threads';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createSandbox } from '../../../tests/harness/index.ts';
import { createSemanticService } from './service.ts';

/**
 * Vitest lifts `vi.mock` above the imports, so what the factories use has to be hoisted as well.
 */
const ports = vi.hoisted(() => ({ root: '', data: '', chosen: () => {}, quit: () => {} }));
vi.mock('@lumivane/runtime', () => ({
  getFolder: () => ports.data,
  onApp: (_: string, quit: () => void) => Object.assign(ports, { quit }),
}));
vi.mock('../channels/index.ts', () => ({ broadcast() {} }));
vi.mock('../config/index.ts', () => ({ loadConfig: () => ({}) }));
vi.mock('../sync/index.ts', () => ({ thisDevice: () => 'here' }));
vi.mock('../library/index.ts', () => ({
  resolvedVaultRoot: () => ports.root,
  onLibraryChange() {},
  onLibraryChosen: (chosen: () => void) => Object.assign(ports, { chosen }),
}));

it('searches the former library again when no thread could be started for another one', async () => {
  const sandbox = createSandbox();
  sandbox.write({
    'data/Library/A/.set.json': '{}',
    'data/Library/A/cards/a.md': '---\nid: a\ntitle: A\n---\n\napple\n',
  });
  Object.assign(ports, { root: sandbox.library, data: sandbox.path('data') });
  const { semanticSearch } = createSemanticService();
  onTestFinished(() => ports.quit());
  const find = async () => (await semanticSearch('apple', {})).hits.map(({ id }) => id);
  expect(await find()).toEqual(['card:A/a#0']);

  // Lets one start fail after its worker exists: that worker is ended and the error goes up to
  // whoever opens the library.
  vi.spyOn(Worker.prototype, 'unref').mockImplementationOnce(function (this: Worker) {
    void this.terminate();
    throw new Error('no thread to spare');
  });
  ports.root = sandbox.path('other');
  expect(ports.chosen).toThrow('no thread');
  ports.root = sandbox.library;
  // The failed opening never replaced `open`, so the root matches the former library again.
  expect(await find()).toEqual(['card:A/a#0']);
});
