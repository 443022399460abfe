/*
 * Checks which project files the window and a sandboxed preview can fetch, and which changed files
 * the window hears of. Access hangs on the session's root: configure sets it, and the same read
 * that was refused before succeeds afterwards. Addresses from the agent interface pass through
 * addressIn before a page fetches them.
 */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { toPageAddress } from '../../packages/runtime/src/addresses/index.ts';
import { gate, startFakeModel } from '../harness/fake-model.ts';
import { createSandbox, startApplication } from '../harness/index.ts';

const sid = '.vibe::files';

/**
 * Translates an address with the table the page keeps under a global symbol. That table lives in
 * the page, so it is read there and the translation is done here.
 */
async function addressIn(page: Page, address: string): Promise<string> {
  return toPageAddress(
    address,
    await page.evaluate(() => Reflect.get(globalThis, Symbol.for('lumivane.page')).addresses),
  );
}

it('serves a project to the window, and a preview only its own folder', async () => {
  await using model = await startFakeModel();
  const sandbox = createSandbox();
  // The preview page tries a plain neighbour, a dot file and the address in its hash, then posts
  // the three outcomes to its parent. An address with a colon is fetched with no-cors, where a
  // successful answer is opaque and has status 0; a failed fetch becomes "blocked".
  sandbox.write({
    'home/p/数 据.txt': '0123456789',
    'home/p/site/data.csv': 'a,b',
    'home/p/site/.env': 'x',
    'home/p/site/index.html': `<script>
      const tried = ['data.csv', '.env', decodeURIComponent(location.hash.slice(1))].map((url) =>
        fetch(url, { mode: url.includes(':') ? 'no-cors' : 'cors' }).then((answer) => answer.status, () => 'blocked'));
      Promise.all(tried).then((results) => parent.postMessage(results, '*'));
    </script>`,
    'home/other.txt': 'x',
  });
  const { page } = await startApplication({ sandbox, env: model.env });
  async function read(path: string, headers = {}) {
    const address = await addressIn(
      page,
      await page.evaluate((path) => window.kq.agent.fileUrl(path), sandbox.path(path)),
    );
    return page.evaluate(
      ({ address, headers }) =>
        fetch(address, { headers }).then(
          async (answer) => `${answer.status} ${await answer.text()}`,
          () => 'refused',
        ),
      { address, headers },
    );
  }
  expect(await read('home/p/数 据.txt')).toBe('refused');
  await page.evaluate(({ sid, root }) => window.kq.agent.configure(sid, { root }), {
    sid,
    root: sandbox.path('home/p'),
  });
  // The digits equal their offsets, so bytes 2 to 4, both included, read 234.
  expect(await read('home/p/数 据.txt', { range: 'bytes=2-4' })).toBe('206 234');
  expect(await read('home/other.txt')).toBe('refused');

  async function preview(strict: boolean) {
    const path = sandbox.path('home/p/site/index.html');
    const address = await page.evaluate(({ path, strict }) => window.kq.agent.previewUrl(path, strict), {
      path,
      strict,
    });
    // A second, non-strict preview address for the same file. It travels in the hash, encoded, for
    // the page to try.
    const neighbour = await page.evaluate((path) => window.kq.agent.previewUrl(path, false), path);
    const [own, other] = await Promise.all([address, neighbour].map((one) => addressIn(page, one ?? '')));
    return page.evaluate(
      (src) =>
        new Promise((resolve) => {
          // The listener is in place before the frame is added, so its message can't be missed.
          window.addEventListener('message', ({ data }) => resolve(data));
          document.body.append(Object.assign(document.createElement('iframe'), { sandbox: 'allow-scripts', src }));
        }),
      `${own}#${encodeURIComponent(other)}`,
    );
  }
  // The strict preview can't reach the other preview's address; the non-strict one can, which
  // shows as the opaque status 0. The dot file stays blocked in both.
  expect(await preview(true)).toEqual([200, 'blocked', 'blocked']);
  expect(await preview(false)).toEqual([200, 'blocked', 0]);
});

it('tells the window what a command changed during the turn', async () => {
  await using model = await startFakeModel();
  const sandbox = createSandbox();
  sandbox.write({ 'home/p/old.txt': '', 'home/p/node_modules/a': '' });
  const root = sandbox.path('home/p');
  const { page } = await startApplication({ sandbox, env: model.env });
  // Holds back the model's last reply until the changes have been reported, so the report must
  // come while the turn is still running.
  const told = gate();
  const command = 'sleep 1; touch new.png node_modules/b; rm old.txt';
  model.reply({ tools: [{ name: 'bash', args: { command } }] }, { text: 'done', after: told });
  const changed = await page.evaluate(
    async ({ sid, root }) => {
      await window.kq.agent.configure(sid, { root, perm: 'bypass' });
      // Not awaited: the turn can't end before the gate opens, and that happens after this
      // evaluate has returned.
      void window.kq.agent.prompt(sid, 'go');
      const paths: string[] = [];
      // push returns the new length, so the promise resolves once two paths have come in. Sorting
      // makes the order of reports irrelevant.
      return new Promise((resolve) =>
        window.kq.agent.onFiles((_, more) => paths.push(...more) >= 2 && resolve([...new Set(paths)].sort())),
      );
    },
    { sid, root },
  );
  told.open();
  // node_modules/b was created as well but must not be reported.
  expect(changed).toEqual([`${root}/new.png`, `${root}/old.txt`]);
});
