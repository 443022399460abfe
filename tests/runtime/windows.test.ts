/*
 * Takes one window through its life: it opens, faces strangers and foreign addresses, loses its
 * network process, reloads and closes. The tests share the window and depend on their order, as
 * the last one counts its loads and closes it for good. `saved` gathers what pages send when they
 * leave, so whoever makes a page leave has to empty it afterwards.
 */
import { execFileSync } from 'node:child_process';
import { request } from 'node:http';
import { type AppWindow, handle, onApp, openWindow, quit, serveScheme, toPageAddress } from '@lumivane/runtime';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { WebSocket } from 'ws';
import { serverPort } from '../../packages/runtime/src/server/index.ts';
import { inPage, loaded, startSmallApplication } from '../harness/runtime.ts';

let window: AppWindow;
let folder: string;
const saved: string[] = [];

beforeAll(async () => {
  handle('echo', (_, value) => value);
  // The wait makes saving slow enough that a page torn down at once would lose its words. The text
  // carries its sender: `one 1.2` came from page 1 in its second load.
  handle('save', async (sender, text) => {
    await new Promise((resolve) => setTimeout(resolve, 50));
    saved.push(`${text} ${sender.page}.${sender.load}`);
  });
  serveScheme('kq-media', ({ url }) => ({ status: 200, headers: { 'Access-Control-Allow-Origin': '*' }, body: url }));
  // The page sends `two` only after `one` was answered. It therefore has to stay connected for two
  // round trips after `pagehide`, at least 100 ms.
  ({ folder } = await startSmallApplication(`<iframe id="frame"></iframe><script>
    addEventListener('pagehide', () => ipc.invoke('save', 'one').then(() => ipc.invoke('save', 'two')));
  </script>`));
  window = openWindow({ address: '/index.html?x', bounds: { x: 40, y: 30, width: 700, height: 500 } });
  await loaded(window);
});

afterAll(async () => {
  const exit = vi.spyOn(process, 'exit').mockReturnValue(undefined as never);
  quit();
  await vi.waitFor(() => expect(exit).toHaveBeenCalledWith(0), 10_000);
});

it('opens a window at its place and joins its page', async () => {
  expect(window.bounds()).toEqual({ x: 40, y: 30, width: 700, height: 500 });
  expect(await inPage(window, 'location.href + isSecureContext')).toBe(
    'http://app.lumivane.localhost/index.html?xtrue',
  );
  expect(await inPage(window, 'ipc.invoke("echo", new Uint8Array([1, 2])).then((bytes) => bytes.join())')).toBe('1,2');
  expect(await inPage(window, 'ipc.invoke("none").catch((error) => error.message)')).toBe(
    "Error invoking remote method 'none': Error: No handler for none.",
  );
  // The `%2F` has to come back as it is: decoded, it would split the name into two parts of a
  // path.
  const media = 'fetch(toPageAddress("kq-media://vault/a%2Fb.png")).then((answer) => answer.text())';
  expect(await inPage(window, media)).toBe('kq-media://vault/a%2Fb.png');
});

it('gives strangers nothing', async () => {
  const port = serverPort();
  const media = toPageAddress('kq-media://vault/a.png');
  const status = (host: string, path: string, headers = {}) =>
    new Promise((resolve, reject) => {
      const options = { host: '127.0.0.1', port, path, headers: { Host: host, ...headers } };
      // The body is not needed, but `resume` lets it drain so that the connection can end.
      request(options, (answer) => resolve(answer.resume().statusCode))
        .on('error', reject)
        .end();
    });
  const app = 'app.lumivane.localhost';
  // Differs from the true address in the first four characters of its path alone.
  const guessed = new URL(media).pathname.replace(/^\/\w{4}/, '/0000');
  // Refused in turn are the bare address as host, the application's name with a port, a wrong
  // cookie, the guessed path, and the media host without a path.
  expect(await status(`127.0.0.1:${port}`, '/')).toBe(403);
  expect(await status(`${app}:${port}`, '/index.html')).toBe(403);
  expect(await status(app, '/index.html', { Cookie: 'lumivane-key=0' })).toBe(403);
  expect(await status(new URL(media).host, guessed)).toBe(403);
  expect(await status(new URL(media).host, '/')).toBe(403);
  // Host and origin are those of the application, and even together they must not be enough for a
  // socket.
  const socket = new WebSocket(`ws://127.0.0.1:${port}/.page/x`, { headers: { Host: app }, origin: `http://${app}` });
  const refused = await new Promise((resolve) => socket.on('error', (error) => resolve(error.message)));
  expect(refused).toContain('403');
});

it('keeps the page and its frames where they belong', async () => {
  // Collects each request that reaches the handler. The handler would answer with 200, so an empty
  // list at the end means that no navigation got that far.
  const asked: string[] = [];
  serveScheme('kq-proj', ({ url }) => {
    asked.push(url);
    return { status: 200, body: '' };
  });
  const outside = toPageAddress('kq-proj://f/secret.html');
  await inPage(window, `location.href = ${JSON.stringify(outside)}`);
  await inPage(window, `frame.src = ${JSON.stringify(outside)}`);
  // Nothing tells of a navigation that was held back, so it gets some time to go wrong.
  await new Promise((resolve) => setTimeout(resolve, 300));
  // The origin `null` in the message shows that the frame runs in a sandbox, apart from the
  // application's origin.
  await inPage(window, `void (onmessage = (event) => (self.heard = [event.data, event.origin]))`);
  await inPage(window, `frame.src = '/widget-host.html'`);
  // The frame has no sandbox attribute: the host page brings its own.
  await expect.poll(() => inPage(window, 'self.heard')).toEqual(['widget', 'null']);
  await inPage(window, `frame.contentWindow.location = ${JSON.stringify(outside)}`);
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(await inPage(window, 'location.pathname')).toBe('/index.html');
  expect(asked).toEqual([]);
});

it.runIf(process.platform === 'linux')('goes on when the browser’s network process dies', async () => {
  // Keeps one call open across the death of the network process: its answer is given afterwards
  // and has to reach the same promise in the page.
  const answer = Promise.withResolvers<string>();
  handle('long', () => answer.promise);
  await inPage(window, 'void (self.long = ipc.invoke("long"))');
  const all = execFileSync('ps', ['-eo', 'pid,args'], { encoding: 'utf8' }).split('\n');
  const network = all.find((line) => line.includes(folder) && line.includes('network.mojom.NetworkService'));
  process.kill(Number.parseInt(network!, 10), 'SIGKILL');
  const say = (text: string) => inPage(window, `ipc.invoke("echo", "${text}").catch((error) => error.message)`);
  // The first call may go out on a connection that was just lost, so an error will do as well. The
  // next one has to succeed.
  expect(await say('at once')).toMatch(/^at once$|ECONNRESET/);
  expect(await say('later')).toBe('later');
  answer.resolve('kept');
  expect(await inPage(window, 'self.long')).toBe('kept');

  const second = openWindow({ address: '/index.html' });
  await loaded(second);
  expect(await inPage(second, 'ipc.invoke("echo", 1)')).toBe(1);
  const gone = new Promise<void>((resolve) => second.on('closed', resolve));
  second.close();
  await gone;
  // The second window's page has also sent its last words, which the next test must not find.
  saved.length = 0;
});

it('hears a page’s last words before it loads anew or closes, and can hold the close', async () => {
  // Asked for before the reload, whose loading could otherwise be over before anyone listens.
  const again = loaded(window);
  // The reload may cut off the answer to this very call.
  await inPage(window, 'void location.reload()').catch(() => {});
  await again;
  // `splice` also empties the list for the words that come with the close.
  expect(saved.splice(0)).toEqual(['one 1.1', 'two 1.1']);

  // The type of the window does not show its page, which is needed to send the browser a command.
  const page = await (window as AppWindow & { page: Promise<{ send(method: string): Promise<unknown> }> }).page;
  const asked = vi.fn();
  const stop = window.on('close', (request) => {
    request.hold();
    asked();
  });
  // What the window's own close button does.
  page.send('Page.close').catch(() => {});
  await expect.poll(() => asked.mock.calls.length).toBe(1);
  // An answer from the page shows that the held close left it running.
  expect(await inPage(window, '1 + 1')).toBe(2);
  // Without this listener the next close goes through.
  stop();

  const gone = new Promise<void>((resolve) => onApp('windowsGone', resolve));
  page.send('Page.close').catch(() => {});
  await gone;
  // Both words were saved before `windowsGone` came, this time from the second load.
  expect(saved).toEqual(['one 1.2', 'two 1.2']);
  expect(window.isDestroyed()).toBe(true);
});
