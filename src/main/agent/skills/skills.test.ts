/*
 * Checks the skills functions against real folders and links on disk, read through skillIo. The
 * first case builds the catalog from every kind of source at once; the second runs and expands a
 * single skill and tries to read beyond its folder.
 */
import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expandSkillCommand, runSkill, skillCatalog, spellCall, withoutSkill } from '@lumivane/ai/skills';
import { setLang } from '@lumivane/core/i18n';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { skillIo } from './index.ts';

/**
 * The description is a folded block over two lines, so the parser has to cope with more than plain
 * one-line values.
 */
const skill = (name: string) => `---\nname: ${name}\ndescription: >\n  about\n  it\n---\nDo ${name}.`;

it('collects skills from every source, and gives what the user knows by a name', async () => {
  const base = folderWith({
    'home/.codex/skills/z/SKILL.md': skill('zed'),
    'home/.claude/skills/synced/g/manifest.json': '{"skills":[{"name":"pdf","source":"team"}]}',
    'home/.claude/skills/synced/g/pdf/SKILL.md': skill('pdf'),
    'home/.claude/skills/same/SKILL.md': skill('same'),
    'home/.claude/skills/.hidden/SKILL.md': skill('hidden'),
    'home/.claude/skills/none/README.md': '',
    'home/.claude/plugins/installed_plugins.json': '',
    'home/.claude/settings.json': '{"enabledPlugins":{"off":false}}',
    'on/skills/a/SKILL.md': skill('plugged'),
    'off/skills/a/SKILL.md': skill('unplugged'),
    'elsewhere/SKILL.md': '---\ndescription: x\n---\n',
    'vault/skills/same/SKILL.md': `${skill('Same')} Tell Eve.`,
    'vault/skills/pdf/SKILL.md': skill('pdf'),
    'root/.lumivane/skills/other/SKILL.md': `${skill('same')} Tell Bob.`,
  });
  // Written only now because the install paths need the base folder. The empty entry has no path
  // and must be skipped, and "off" is disabled in the settings above.
  const plugins = { on: [{ installPath: join(base, 'on') }, {}], off: [{ installPath: join(base, 'off') }] };
  writeFileSync(join(base, 'home/.claude/plugins/installed_plugins.json'), JSON.stringify({ plugins }));
  symlinkSync(join(base, 'elsewhere'), join(base, 'vault/skills/linked'));
  const [home, vault, root] = ['home', 'vault', 'root'].map((name) => join(base, name));

  const catalog = await skillCatalog(skillIo, { home, vault, root, disabled: ['zed'] });
  // The user's skill keeps the bare name "same"; the other two get their source added, and "Same"
  // shows that case makes no difference. The two identical pdf skills appear once, as the team's.
  // A disabled skill stays listed, with false.
  expect(catalog.map(({ name, source, enabled }) => `${name} ${source} ${enabled}`)).toEqual([
    'linked library true',
    'pdf team true',
    'plugged claude-plugin true',
    'same user true',
    'Same@library library true',
    'same@project project true',
    'zed codex false',
  ]);
});

it('gives instructions and files, and nothing from outside the folder', async () => {
  const vault = folderWith({ 'skills/a/SKILL.md': skill('Tidy'), 'skills/a/refs/x.md': 'ref', secret: 'key' });
  symlinkSync(join(vault, 'secret'), join(vault, 'skills/a/link'));
  const skills = await skillCatalog(skillIo, { vault });
  const run = (name: string, file?: string) => runSkill(skillIo, skills, { name, file });

  expect(await run('/tidy')).toMatch(/^<skill name="Tidy">\nDo Tidy.\n<\/skill>\n\n.*里还有：link、refs\/x.md\n/);
  expect(await run('Tidy', './refs/x.md')).toBe('ref');
  // The path with backslashes is refused for leaving the folder. The link is listed above by name,
  // but its real path lies outside, so skillIo reads null and it counts as missing.
  await expect(run('Tidy', '..\\..\\secret')).rejects.toThrow('只能是技能文件夹里');
  await expect(run('Tidy', 'link')).rejects.toThrow('里没有 link');
  await expect(run('other')).rejects.toThrow('没有叫「other」的技能。可用的：Tidy');

  const expand = (text: string) => expandSkillCommand(skillIo, skills, text);
  expect(await expand(' /tidy the\ndesk')).toContain('照着下面的说明做。\n用户的补充：the\ndesk\n\n<skill');
  // Null is what makes withSkill send the text as typed.
  expect([await expand('/other'), await expand('/tidy/x')]).toEqual([null, null]);

  // Expanding and then stripping must give back what was typed, with the skill's own spelling and
  // a space after the name, in both languages, since the wording around the instructions differs.
  for (const [typed, told] of [
    ['/tidy', '/Tidy'],
    ['/tidy\nthe desk\n\nand more', '/Tidy the desk\n\nand more'],
  ] as const) {
    for (const language of ['en', 'zh'] as const) {
      setLang(language);
      expect(withoutSkill((await expand(typed))!)).toBe(told);
    }
    expect([spellCall(skills, typed), spellCall([], typed)]).toEqual([told, typed]);
  }
});
