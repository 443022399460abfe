import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';

async function startWith(stored: string) {
  vi.resetModules();
  const data = folderWith({ 'zarize-bare.json': stored });
  (await import('@lumivane/runtime')).setFolder('userData', data);
  return {
    ...(await import('./index.ts')),
    file: (ending = '') => readFileSync(join(data, `zarize-bare.json${ending}`), 'utf8'),
  };
}

it('takes over a file of the earlier form, and keeps profiles apart across a restart', async () => {
  const first = await startWith('{"system":"Mine"}');
  first.changeProfiles({ add: 'Copy', rename: 'Second' });
  first.setBare({ tools: ['grep', 'nonsense', 'grep'] }, ['grep']);

  const { loadProfiles, loadBare, changeProfiles } = await startWith(first.file());
  expect(loadBare()).toMatchObject({ system: 'Mine', tools: ['grep'] });
  expect(loadProfiles().profiles.map(({ name }) => name)).toEqual(['', 'Second']);
  changeProfiles({ remove: loadProfiles().active });
  changeProfiles({ remove: 'default', use: 'unknown' });
  expect(loadProfiles()).toMatchObject({
    active: 'default',
    profiles: [{ config: { system: 'Mine', tools: expect.arrayContaining(['bash']) } }],
  });
});

it.each(['{"profiles":[{"config":{"system":"Months of wo', '["x"]', '{"profiles":{}}', '{"tools":"bash"}'])(
  'copies %s aside before replacing it',
  async (damaged) => {
    const { setBare, file } = await startWith(damaged);
    setBare({ system: 'New' }, []);
    expect([file('.broken'), JSON.parse(file()).profiles[0].config.system]).toEqual([damaged, 'New']);
  },
);
