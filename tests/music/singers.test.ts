import { cpSync } from 'node:fs';
import { join } from 'node:path';
import type { ProjectSnapshot } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { askEngine, createSandbox, openBeside, startMusic } from '../harness/index.ts';

const ERITHACUS = join(import.meta.dirname, '..', '..', 'packages', 'tessik-engine', 'voices', 'erithacus');
const soon = { timeout: 20_000 };

it('takes in a recorded voice, tells of it, and lets it sing in another’s place', async () => {
  const sandbox = createSandbox();
  const own = sandbox.path('home/somebody');
  cpSync(ERITHACUS, own, { recursive: true });
  const files = { 'home/somebody/character.txt': 'name=Mira\nauthor=Ann' };
  await using app = await startMusic({ sandbox, files, answers: [[own]] });
  const { page } = app;
  const { other, project } = await openBeside(app);
  const singer = async () => {
    const { tables } = await askEngine<ProjectSnapshot>(other, 'project.snapshot', { project });
    return Object.values(tables.tracks).map(({ vocal }) => vocal?.voicebank);
  };

  await page.getByRole('button', { name: '资源库' }).click();
  const library = page.getByRole('region', { name: '资源库' });
  await library.getByText('歌手', { exact: true }).click();
  await library.getByRole('button', { name: '添加音色文件夹…' }).click();
  const mira = library.getByRole('option', { name: 'Mira' });
  await mira.click({ button: 'right' });
  await page.getByRole('menuitem', { name: '详情' }).click();
  for (const fact of ['日语', 'C♯2 – E4', 'Mira (Ann), CC BY 4.0']) await library.getByText(fact).waitFor();
  await library.getByRole('button', { name: '返回' }).click();

  await mira.dblclick();
  await expect.poll(singer, soon).toEqual([{ path: own }]);
  await page.getByRole('button', { name: '声库：Mira' }).first().click();
  await page.getByRole('menuitemradio', { name: 'Erithacus' }).click();
  await expect.poll(singer, soon).toEqual([{ packId: 'builtin-voice', path: '.' }]);
  await page.getByRole('button', { name: '声库：Erithacus' }).first().click();
  await page.getByRole('menuitemradio', { name: '简单歌声' }).click();
  await expect.poll(singer, soon).toEqual([undefined]);
});
