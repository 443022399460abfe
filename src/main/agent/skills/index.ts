import { createHash } from 'node:crypto';
import { open, readdir, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, sep } from 'node:path';
import {
  enabledSkills,
  expandSkillCommand,
  type Skill,
  type SkillIo,
  type SkillPlaces,
  skillCatalog,
  spellCall,
} from '@lumivane/ai/skills';
import type { SkillInfo } from '@lumivane/core/channels';
import { loadConfig, saveConfig } from '../../config/index.ts';
import { configs, isVibe } from '../../guard/index.ts';
import { currentVaultRoot } from '../../library/index.ts';
import { textFile } from '../../text-file/index.ts';

const MAX_FILE_BYTES = 1 << 20;

const statOf = (path: string) => stat(path).catch(() => undefined);

async function read(path: string, within?: string): Promise<string | null> {
  // Skills come with cloned projects, and are read without a card: a link must not hand out the user's other files.
  if (within && !(await realpath(path)).startsWith((await realpath(within)) + sep)) return null;
  const info = await stat(path);
  if (!info.isFile()) return null;
  await using file = await open(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(Math.min(info.size, MAX_FILE_BYTES)));
  return textFile(buffer.subarray(0, bytesRead)).text;
}

export const skillIo: SkillIo = {
  list: async (folder) =>
    Promise.all(
      (await readdir(folder)).map(async (name) => ({
        name,
        dir: (await statOf(join(folder, name)))?.isDirectory() ?? false,
      })),
    ),
  read: (path, within) => read(path, within).catch(() => null),
};

function disabledSkills(): string[] {
  const { disabledSkills: names } = loadConfig();
  return Array.isArray(names) ? names : [];
}

const placesFor = (root?: string | null, vault = currentVaultRoot()): SkillPlaces => ({
  home: homedir(),
  vault,
  root,
  disabled: disabledSkills(),
});

/** The enabled skills of this computer, a library (by default the open one) and a project. */
export const loadSkillDefs = (root?: string | null, vault?: string) => enabledSkills(skillIo, placesFor(root, vault));

const digestOf = ({ description, instructions }: Skill): string =>
  createHash('sha256')
    .update(JSON.stringify([description, instructions]))
    .digest('base64');

function confirmedSkills(): string[] {
  const { confirmedSkills: digests } = loadConfig();
  return Array.isArray(digests) ? digests : [];
}

/** Whether its words may be anybody's: others write in a library too, and the user has not read them on this computer. */
export const isUnread = (skill: Skill): boolean =>
  skill.source === 'library' && !confirmedSkills().includes(digestOf(skill));

export function confirmSkill(digest: string): void {
  const confirmed = [...new Set([...confirmedSkills(), digest])];
  saveConfig({ ...loadConfig(), confirmedSkills: confirmed });
}

/** The user has just read and accepted what this skill of the library says. */
export async function confirmSaved(vault: string, name: string): Promise<void> {
  const saved = (await skillCatalog(skillIo, { vault })).find((skill) => skill.name === name);
  if (saved) confirmSkill(digestOf(saved));
}

export const listSkills = async (root?: string | null, all = false): Promise<SkillInfo[]> =>
  (await skillCatalog(skillIo, placesFor(root))).flatMap((skill) => {
    const { name, description, source, enabled, instructions } = skill;
    if (!enabled && !all) return [];
    const unread = all && isUnread(skill) && { text: `${description}\n\n${instructions}`, digest: digestOf(skill) };
    return { name, description, source, enabled, ...(unread && { unread }) };
  });

export function enableSkill(name: string, enabled: boolean): void {
  const others = disabledSkills().filter((each) => each !== name);
  saveConfig({ ...loadConfig(), disabledSkills: enabled ? others : [...others, name] });
}

/** A message as the model gets it: in Zarize `/name` becomes that skill's instructions, anything else stays as typed. */
export async function withSkill(sid: string, text: string): Promise<string> {
  if (!isVibe(sid) || !text.trimStart().startsWith('/')) return text;
  return (await expandSkillCommand(skillIo, await loadSkillDefs(configs.get(sid)?.root), text)) ?? text;
}

/** A message as Pi's session tells it, which may have been a skill's call. */
export async function asTold(sid: string, text: string): Promise<string> {
  if (!isVibe(sid) || !text.trimStart().startsWith('/')) return text;
  return spellCall(await loadSkillDefs(configs.get(sid)?.root), text);
}
