import { parseFrontMatter } from '../front-matter/index.ts';

export interface SkillIo {
  /** Links to folders count as folders. Rejects when the folder can't be read. */
  list(folder: string): Promise<{ name: string; dir: boolean }[]>;
  /** Null when the file can't be read, or when a link leads it out of the folder `within`. */
  read(path: string, within?: string): Promise<string | null>;
}

export interface Skill {
  name: string;
  description: string;
  instructions: string;
  dir: string;
  source: string;
  enabled: boolean;
}

export interface SkillPlaces {
  home?: string;
  /** The library's folder. */
  vault?: string | null;
  /** The project's folder. */
  root?: string | null;
  /** Names of the skills that the user has switched off. */
  disabled?: readonly string[];
}

export const SKILL_FILE = 'SKILL.md';

/** Of two skills that the user has installed under one name, the one whose source ranks higher stays. */
const RANKS = ['claude-plugin', 'user'];

type Json = Record<string, unknown>;

const recordOf = (value: unknown): Json => (typeof value === 'object' && value !== null ? (value as Json) : {});
const listOf = (value: unknown): Json[] => (Array.isArray(value) ? value : [value]).map(recordOf);
const lineOf = (value: unknown): string => (typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : '');

async function readJson(io: SkillIo, path: string): Promise<Json> {
  try {
    return recordOf(JSON.parse((await io.read(path)) ?? ''));
  } catch {
    return {};
  }
}

async function foldersIn(io: SkillIo, folder: string): Promise<string[]> {
  const entries = await io.list(folder).catch(() => []);
  return entries.flatMap(({ name, dir }) => (dir && !name.startsWith('.') ? name : [])).sort();
}

const folderName = (dir: string) => dir.slice(dir.lastIndexOf('/') + 1);

async function readSkill(io: SkillIo, dir: string, source: string): Promise<Skill[]> {
  const file = parseFrontMatter((await io.read(`${dir}/${SKILL_FILE}`)) ?? '');
  if (!file) return [];
  // The name is typed after a slash, and stands in a quoted attribute.
  const name = (lineOf(file.data.name) || folderName(dir)).replace(/[\s/"]+/g, '-');
  const instructions = file.body.trim();
  const description = lineOf(file.data.description) || lineOf(instructions.split('\n', 1)[0]?.replace(/^#+/, ''));
  return [{ name, description, instructions, dir, source, enabled: true }];
}

async function skillsIn(io: SkillIo, folder: string, source: string): Promise<Skill[]> {
  const names = await foldersIn(io, folder);
  return (await Promise.all(names.map((name) => readSkill(io, `${folder}/${name}`, source)))).flat();
}

/** A synced folder holds groups of skills, each with a record of where they come from. */
async function syncedSkills(io: SkillIo, folder: string): Promise<Skill[]> {
  const groups = (await foldersIn(io, folder)).map(async (group) => {
    const { skills } = await readJson(io, `${folder}/${group}/manifest.json`);
    const sources = new Map(listOf(skills).map(({ name, source }) => [name, lineOf(source)]));
    return (await skillsIn(io, `${folder}/${group}`, 'claude-app')).map((skill) => ({
      ...skill,
      source: sources.get(skill.name) || sources.get(folderName(skill.dir)) || skill.source,
    }));
  });
  return (await Promise.all(groups)).flat();
}

async function pluginSkills(io: SkillIo, home: string): Promise<Skill[]> {
  const { plugins } = await readJson(io, `${home}/.claude/plugins/installed_plugins.json`);
  const switches = recordOf((await readJson(io, `${home}/.claude/settings.json`)).enabledPlugins);
  const found = Object.entries(recordOf(plugins))
    .flatMap(([plugin, installations]) => (switches[plugin] === false ? [] : listOf(installations)))
    .flatMap(({ installPath }) =>
      installPath && typeof installPath === 'string' ? skillsIn(io, `${installPath}/skills`, 'claude-plugin') : [],
    );
  return (await Promise.all(found)).flat();
}

/** All skills, ordered by name. What comes with a library or a project takes no name that the user knows. */
export async function skillCatalog(io: SkillIo, { home, vault, root, disabled = [] }: SkillPlaces): Promise<Skill[]> {
  const installed = await Promise.all([
    home ? skillsIn(io, `${home}/.codex/skills`, 'codex') : [],
    home ? syncedSkills(io, `${home}/.claude/skills/synced`) : [],
    home ? pluginSkills(io, home) : [],
    home ? skillsIn(io, `${home}/.claude/skills`, 'user') : [],
  ]);
  const brought = await Promise.all([
    vault ? skillsIn(io, `${vault}/skills`, 'library') : [],
    root ? skillsIn(io, `${root}/.claude/skills`, 'project') : [],
    root ? skillsIn(io, `${root}/.lumivane/skills`, 'project') : [],
  ]);
  const byName = new Map<string, Skill>();
  for (const skill of installed.flat()) {
    const rival = byName.get(skill.name);
    if (!rival || RANKS.indexOf(rival.source) <= RANKS.indexOf(skill.source)) byName.set(skill.name, skill);
  }
  for (const skill of brought.flat()) {
    const isRival = ({ name, source }: Skill) =>
      source !== skill.source && name.toLowerCase() === skill.name.toLowerCase();
    const rival = [...byName.values()].find(isRival);
    if (rival?.instructions === skill.instructions) continue;
    const name = rival ? `${skill.name}@${skill.source}` : skill.name;
    byName.set(name, { ...skill, name });
  }
  return [...byName.values()]
    .map((skill) => ({ ...skill, enabled: !disabled.includes(skill.name) }))
    .sort((a, b) => a.name.localeCompare(b.name));
}

export const enabledSkills = async (io: SkillIo, places: SkillPlaces): Promise<Skill[]> =>
  (await skillCatalog(io, places)).filter(({ enabled }) => enabled);
