/*
 * Runs a host in a Node process of its own, because the fault under test ends the whole process.
 * The engine in there writes each method it is asked to stdout and throws from a timer, outside
 * any promise.
 */
import { spawnSync } from 'node:child_process';
import { expect, it } from 'vitest';

/**
 * The program is handed over as text, so relative imports would not start from this folder. They
 * become absolute URLs in quotes.
 */
const from = (path: string) => JSON.stringify(new URL(path, import.meta.url).href);

/** A host whose engine breaks as soon as a song is open. */
const PROGRAM = `
import { createPortPair } from ${from('../wire/index.ts')};
import { runHost } from ${from('./run.ts')};
const [port, other] = createPortPair();
const hear = (listener) => {
  listener({ t: 'init', gen: 1, options: {} });
  listener({ t: 'port', clientId: 'page', trusted: true }, other);
};
const engine = {
  info: {}, clockMs: () => 0, cancel() {}, shutdown(done) { done(); },
  request(method, { path }, reply) {
    process.stdout.write(method + ' ');
    queueMicrotask(() => reply({ ok: true, result: { project: 'a', path } }));
    if (method === 'project.open') setTimeout(() => { throw new Error('broken'); }, 10);
    return 1;
  },
};
runHost({ parent: { postMessage() {}, hear, gone: new Promise(() => {}) }, openingOf: () => ({}), load: async () => () => engine });
port.post({ t: 'hello', protocol: 1, role: 'renderer', clientId: '' });
port.post({ t: 'req', id: 1, method: 'project.open', params: { path: '/a.tessik.json' } });
`;

it('saves the songs before it ends because of a fault', () => {
  const { signal, stdout } = spawnSync(process.execPath, ['--input-type=module', '-e', PROGRAM], { encoding: 'utf8' });
  // A signal and no exit code, because `exit` kills the process once a host exists.
  expect([signal, stdout]).toEqual(['SIGKILL', 'project.open project.save ']);
});
