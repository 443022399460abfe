/*
 * Runs the application with a browser confined by bwrap, which sees neither hidden folders of the
 * home folder nor the usual temporary files. Each step needs data to cross that border: a printed
 * PDF, a file chosen for upload, and a download. At the end an unconfined browser takes over, and
 * must find what the first one stored.
 */
import { chmodSync, readdirSync, readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { createSandbox, needPeer, startApplication } from '../harness/index.ts';
import { SITE_HOSTS, startSite } from '../harness/site.ts';

/**
 * Stands in for a browser that the system keeps in a box: hidden folders of the home folder and the common temporary one
 * are out of its reach, and of the sockets that it should inherit nothing is left.
 */
const boxed = (bwrap: string, browser: string) => `#!/bin/bash
for fd in 2 3 4; do
  [[ $(readlink /proc/$$/fd/$fd) = socket:* ]] && eval "exec $fd<>/dev/null"
done
own="$HOME/snap/chromium/common"
mkdir -p "$own"
reach=(--bind "$own" "$own")
for entry in "$HOME"/*; do [ "$entry" = "$HOME/snap" ] || reach+=(--bind "$entry" "$entry"); done
exec ${bwrap} --dev-bind / / --tmpfs /tmp "\${reach[@]}" --setenv TMPDIR "$own" ${browser} "$@"
`;

const soon = <T>(read: () => T) => expect.poll(read, { timeout: 60_000 });

it.runIf(process.platform === 'linux')(
  'works with a browser that reaches neither the data folder nor the temporary one',
  { timeout: 300_000 },
  async (test) => {
    const site = await startSite({
      '/': `<input type=file id=file style="position:fixed;inset:0">`,
      '/told.txt': (_, response) => response.writeHead(200, { 'Content-Disposition': 'attachment' }).end('told'),
    });
    const sandbox = createSandbox();
    const [chosen, program] = [sandbox.path('home/.hidden/words.txt'), sandbox.path('snap/bin/chromium')];
    sandbox.write({
      'home/.hidden/words.txt': 'all the same',
      'snap/bin/chromium': boxed(needPeer(test, 'bwrap'), sandbox.env.KQ_CHROMIUM!),
    });
    // The application starts the script as a program, which needs the execute permission.
    chmodSync(program, 0o755);
    let app = await startApplication({ sandbox, answers: [[chosen]], env: { ...SITE_HOSTS, KQ_CHROMIUM: program } });
    const { page } = app;
    // The boxed browser could not reach a profile in the data folder, so none may be there; the
    // last line expects one for the other browser.
    expect(readdirSync(sandbox.data)).not.toContain('browser');

    const pdf = await page.evaluate(async () => (await window.kq.exporter.pdf('<p>Printed')).length);
    // A length above 1000 shows that a real document came back, not an empty result.
    expect(pdf).toBeGreaterThan(1000);

    await page.getByRole('button', { name: '浏览器' }).first().click();
    const address = page.getByLabel('网址', { exact: true });
    await address.fill(site.url());
    await address.press('Enter');
    await soon(() => site.run('/', 'document.readyState')).toBe('complete');
    // The file input fills the whole page, so a click at any point opens the dialog, which is
    // answered with the chosen file.
    await page.locator('.guest-screen').click({ position: { x: 30, y: 30 } });
    await soon(() => site.run('/', 'file.files[0]?.text()')).toBe('all the same');
    // The attachment header turns this into a download, and the page stays where it is.
    await site.run('/', `location.href = '/told.txt'`);
    const downloads = sandbox.path('data/Downloads');
    // The exact list also rules out a partial file left beside the finished one.
    await soon(() => readdirSync(downloads)).toEqual(['told.txt']);
    await soon(() => readFileSync(`${downloads}/told.txt`, 'utf8')).toBe('told');

    // Another browser goes on with what this one has kept.
    await page.evaluate(() => localStorage.setItem('kept', 'yes'));
    app = await app.restart({ env: { ...SITE_HOSTS, KQ_CHROMIUM: sandbox.env.KQ_CHROMIUM! } });
    expect(await app.page.evaluate(() => localStorage.getItem('kept'))).toBe('yes');
    expect(readdirSync(sandbox.data)).toContain('browser');
  },
);
