/*
 * Plants faults in the interface and the main process, then checks that the application names what
 * failed and keeps the rest usable. Interface faults are put into responses on their way to the
 * page, so the built files on disk stay untouched and a reload is needed to meet them. Main
 * process faults come from a load hook passed in NODE_OPTIONS before the application starts.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { createSandbox, startApplication } from '../harness/index.ts';
import { inProject } from '../harness/project.ts';

/** Where the feature's `register.ts` begins in the built pages. */
const PRACTICE = /(`library\/practice`,\(\)=>\{)/;

/** Changes the built file that holds the interface, as a fault in its sources would. */
async function plant(page: Page, change: (code: string) => string): Promise<void> {
  const assets = inProject('dist/pages/assets');
  const files = readdirSync(assets).map((name) => ({ name, code: readFileSync(join(assets, name), 'utf8') }));
  const built = files.filter(({ code }) => PRACTICE.test(code));
  // Fails at once if no built file matches, since otherwise nothing would be planted.
  expect(built).not.toEqual([]);
  // Module scripts are fetched under CORS rules, and a fulfilled response has only the headers
  // given here.
  const headers = { 'Access-Control-Allow-Origin': '*' };
  for (const { name, code } of built)
    await page.route(`**/${name}`, (route) =>
      route.fulfill({ body: change(code), contentType: 'text/javascript', headers }),
    );
}

it.each([
  ['zh', '有功能没能启动', '练习: planted', '关闭', '搜索出了点问题', '重试'],
  ['en', 'A feature could not start', 'Practice: planted', 'Close', 'Something went wrong in: Search', 'Retry'],
])(
  'names what fails or does not load, and all else works (%s)',
  async (language, title, named, close, crashed, retry) => {
    const { page } = await startApplication({ language });
    page.setDefaultTimeout(30_000);
    // "$1" puts back the matched start of the function, so the error is thrown as soon as that
    // function runs.
    await plant(page, (code) => code.replace(PRACTICE, '$1throw Error("planted");'));
    // The search box is in a chunk of its own, so blocking it does no harm until search is opened.
    await page.route('**/assets/SearchBox-*.js', (route) => route.abort());
    await page.reload();

    const notice = page.getByRole('alert').filter({ hasText: title });
    expect(await notice.innerText()).toContain(named);
    await notice.getByRole('button', { name: close }).click();
    await notice.waitFor({ state: 'detached' });

    await page.keyboard.press('Control+k');
    const failed = page.getByRole('alert').filter({ hasText: crashed });
    await failed.waitFor();
    // The chunk must be reachable again before the retry, which has to load it without reloading
    // the page.
    await page.unroute('**/assets/SearchBox-*.js');
    await failed.getByRole('button', { name: retry }).click();
    await page.getByRole('dialog').getByRole('combobox').waitFor();
  },
);

/** Lets modules of the main process fail as they load. */
function failing(...modules: string[]): string {
  // The hook answers for addresses ending in one of the names with a module that throws. It does
  // not call the next hook, which Node accepts only with shortCircuit set. Other modules load as
  // usual.
  const script = `import { registerHooks } from 'node:module';
    const fails = (url) => ${JSON.stringify(modules)}.some((one) => url.endsWith(one));
    const planted = { format: 'module', source: 'throw Error("planted")', shortCircuit: true };
    registerHooks({ load: (url, context, next) => (fails(url) ? planted : next(url, context)) });`;
  // Encoding removes the spaces, at which NODE_OPTIONS would otherwise be split.
  return `--import=data:text/javascript,${encodeURIComponent(script)}`;
}

it.each([
  ['zh', '同步: planted', '这个功能没能启动', '这一页的内容没能载入'],
  ['en', 'Sync: planted', 'This feature could not start', 'could not be loaded'],
])(
  'names what fails in the main process, also where it is asked for later (%s)',
  async (language, named, refused, missing) => {
    const sandbox = createSandbox();
    const NODE_OPTIONS = `${sandbox.env.NODE_OPTIONS} ${failing('/main/sync/index.ts', '/main/backup/index.ts')}`;
    // Running from source matters here, as the names to fail end in .ts.
    const { page } = await startApplication({ sandbox, language, fromSource: true, env: { NODE_OPTIONS } });
    page.setDefaultTimeout(30_000);
    const dialog = () =>
      page
        .context()
        .pages()
        .find((one) => one !== page && !one.url().includes('app.lumivane'));
    // The failure is reported in a separate window, told apart by its address. It may not exist
    // yet, so it is looked up again on each poll.
    await expect.poll(() => dialog()?.locator('body').innerText(), { timeout: 30_000 }).toContain(named);

    await page.keyboard.press('Control+Comma');
    await page.getByRole('button', { name: /^(同步与备份|Sync)/ }).click();
    await page.locator('.toast', { hasText: refused }).waitFor();
    await page.getByRole('dialog').getByText(missing).waitFor();
  },
);

it('leaves no window blank when what all features build on fails', async () => {
  const { page } = await startApplication({ expectedErrors: /planted/ });
  // The error stands at the top level of the module, so loading it fails as a whole. The newline
  // keeps it out of a line comment that may end the code.
  await plant(page, (code) => `${code}\nthrow Error("planted");`);
  await page.reload();
  await page
    .getByRole('alert')
    .filter({ hasText: /界面没能启动.*planted/s })
    .waitFor();
});
