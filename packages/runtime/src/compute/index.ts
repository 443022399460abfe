import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createReadStream } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { evaluate, launch } from '../browser/index.ts';

/** An empty page in a browser of its own, for code that runs only there. It needs nothing else of the runtime. */
export interface ComputePage {
  /** Lets the page fetch a file until the result is disposed. */
  offer(file: string): { address: string } & Disposable;
  /** Runs a function in the page. It sees nothing but its argument; that and its result travel as JSON. */
  run<Given, Result>(work: (given: Given) => Promise<Result>, given: Given): Promise<Result>;
  /** Settles when the page or its browser is gone. */
  ended: Promise<unknown>;
  close(): Promise<void>;
}

const TYPES: Record<string, string> = { '.js': 'text/javascript', '.wasm': 'application/wasm' };
/** Threads of WebAssembly share memory, which only an isolated page may. */
const ISOLATED = { 'Cross-Origin-Opener-Policy': 'same-origin', 'Cross-Origin-Embedder-Policy': 'require-corp' };

export async function openComputePage(profile: string): Promise<ComputePage> {
  const files = new Map<string, string>();
  const server = createServer(({ url = '' }, answer) => {
    const file = files.get(url);
    if (url === '/') answer.writeHead(200, { ...ISOLATED, 'Content-Type': 'text/html' }).end('<!doctype html>');
    else if (!file) answer.writeHead(404).end();
    else {
      const type = TYPES[extname(file)] ?? 'application/octet-stream';
      answer.writeHead(200, { ...ISOLATED, 'Content-Type': type, 'Cache-Control': 'no-store' });
      pipeline(createReadStream(file), answer).catch(() => {});
    }
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const origin = `http://127.0.0.1:${port}`;

  const browser = launch({ profile, port, offScreen: true, main: false });
  const [loaded, crashed] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  browser.on(({ method }) => {
    if (method === 'Page.loadEventFired') loaded.resolve();
    if (method === 'Inspector.targetCrashed') crashed.resolve();
  });
  const ended = Promise.race([browser.ended, crashed.promise]);
  const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank' });
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
  await Promise.all(['Page.enable', 'Inspector.enable'].map((method) => browser.send(method, {}, sessionId)));
  await browser.send('Page.navigate', { url: `${origin}/` }, sessionId);
  await Promise.race([loaded.promise, ended]);

  return {
    offer(file) {
      // Other programs of this computer can reach the port, but can't guess a name.
      const name = `/${randomBytes(16).toString('hex')}`;
      files.set(name, file);
      return { address: origin + name, [Symbol.dispose]: () => void files.delete(name) };
    },
    run: (work, given) => evaluate(browser, sessionId, `(${work})(${JSON.stringify(given)})`),
    ended,
    async close() {
      server.close().closeAllConnections();
      await browser.close();
    },
  };
}
