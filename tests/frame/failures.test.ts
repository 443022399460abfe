import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { startApplication } from '../harness/index.ts';
import { inProject } from '../harness/project.ts';

it.each([
  ['zh', '有功能没能启动', '练习: planted', '关闭', '搜索出了点问题', '重试'],
  ['en', 'A feature could not start', 'Practice: planted', 'Close', 'Something went wrong in: Search', 'Try again'],
])(
  'names what fails or does not load, and all else works (%s)',
  async (language, title, named, close, crashed, retry) => {
    const { page } = await startApplication({ language });
    page.setDefaultTimeout(30_000);
    // In the built file, as a fault in this feature's source would stand there.
    const entry = /(`library\/practice`,\(\)=>\{)/;
    await page.route('**/assets/index-*.js', (route) => {
      const code = readFileSync(inProject('dist/pages', new URL(route.request().url()).pathname), 'utf8');
      const body = code.replace(entry, '$1throw Error("planted");');
      return route.fulfill({ body, contentType: 'text/javascript', headers: { 'Access-Control-Allow-Origin': '*' } });
    });
    await page.route('**/assets/SearchBox-*.js', (route) => route.abort());
    await page.reload();

    const notice = page.getByRole('alert').filter({ hasText: title });
    expect(await notice.innerText()).toContain(named);
    await notice.getByRole('button', { name: close }).click();
    await notice.waitFor({ state: 'detached' });

    await page.keyboard.press('Control+k');
    const failed = page.getByRole('alert').filter({ hasText: crashed });
    await failed.waitFor();
    await page.unroute('**/assets/SearchBox-*.js');
    await failed.getByRole('button', { name: retry }).click();
    await page.getByRole('dialog').getByRole('combobox').waitFor();
  },
);
