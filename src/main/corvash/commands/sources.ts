/*
 * Builds a shell's command menu from Markdown files on disk or from a shell's own list of skills.
 * For files, two folder scans choose the paths and `readEntry` turns each into an entry or drops
 * it. Both ways end in `mergeCommands`, where the order of the lists decides which of two equal
 * names survives.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { parseFrontMatterTexts } from '@lumivane/ai/front-matter';
import { asText } from '@lumivane/ai/guard';
import type { CmdEntry } from '@lumivane/core/channels';
import { namesIn, readRegularNow, statOf } from '../../regular-files/index.ts';
import { realOf } from '../../workspace/index.ts';

const MAX_BYTES = 2_000_000;
const MAX_CHARACTERS = 65_536;
const MAX_DEPTH = 4;
const MAX_ENTRIES = 400;
/** A link in a cloned project may lead to the whole disk. */
const MAX_FOLDERS = 1000;

type Source = CmdEntry['src'];

const visibleIn = (folder: string) => (namesIn(folder) ?? []).filter((name) => !name.startsWith('.'));

/**
 * Skips blank lines and lines that open an HTML comment, and takes off heading marks: `## Run
 * tests` gives `Run tests`.
 */
const firstLine = (body: string): string =>
  body
    .split('\n')
    .map((line) => line.replace(/^#+\s*/, '').trim())
    .find((line) => line && !line.startsWith('<!--')) ?? '';

function readEntry(file: string, name: string, kind: CmdEntry['kind'], src: Source): CmdEntry | undefined {
  const info = statOf(file);
  // The size is tested before the read, so an oversized file is never loaded.
  const bytes = info?.isFile() && info.size <= MAX_BYTES && readRegularNow(file);
  if (!bytes) return undefined;
  const text = bytes.toString().slice(0, MAX_CHARACTERS);
  const { data, body } = parseFrontMatterTexts(text) ?? { data: {} as Record<string, string>, body: text };
  // Only an explicit no hides an entry: `False` does, while a missing field becomes an empty text,
  // which does not match.
  if (/^\s*(?:false|no|0)\s*$/i.test(data['user-invocable'] ?? '')) return undefined;
  const hint = data['argument-hint'];
  const desc = data.description || firstLine(body);
  // Only a skill may rename itself in its front matter; a command is named by its path.
  return { name: (kind === 'skill' && data.name) || name, desc, kind, src, ...(hint && { hint }) };
}

/** Each subfolder is a namespace: `frontend/test.md` is `frontend:test`. */
function scanCommandDir(top: string, src: Source): CmdEntry[] {
  const entries: CmdEntry[] = [];
  const entered = new Set<string>();
  function enter(folder: string, namespace: string[]): void {
    const real = realOf(folder);
    // Real paths stop a link that leads back to a folder already entered. A namespace of four
    // parts is still scanned, so `a/b/c/d/x.md` becomes `a:b:c:d:x`.
    if (namespace.length > MAX_DEPTH || entered.has(real) || entered.size >= MAX_FOLDERS) return;
    entered.add(real);
    for (const name of visibleIn(folder)) {
      // The count is shared by all subfolders, so once it is full the outer loops stop as well.
      if (entries.length >= MAX_ENTRIES) return;
      const path = join(folder, name);
      if (statOf(path)?.isDirectory()) enter(path, [...namespace, name]);
      else if (name.endsWith('.md')) {
        const entry = readEntry(path, [...namespace, name.slice(0, -'.md'.length)].join(':'), 'cmd', src);
        if (entry) entries.push(entry);
      }
    }
  }
  enter(top, []);
  return entries;
}

/**
 * The iterator is lazy: after the 400th usable skill no further file is opened.
 */
const scanSkillDir = (folder: string, src: Source): CmdEntry[] =>
  visibleIn(folder)
    .values()
    .map((name) => readEntry(join(folder, name, 'SKILL.md'), name, 'skill', src))
    .filter((entry) => entry !== undefined)
    .take(MAX_ENTRIES)
    .toArray();

/** Of entries with one name the first stays. */
export const mergeCommands = (...lists: CmdEntry[][]): CmdEntry[] =>
  [...Map.groupBy(lists.flat(), ({ name }) => name).values()]
    .map(([first]) => first!)
    .sort((a, b) => a.name.localeCompare(b.name));

/** From the files themselves: the shell would have to be started, and names them without descriptions. */
export function scanClaudeCommands(root: string, configDir?: string, home = homedir()): CmdEntry[] {
  const scan = (base: string, src: Source) => [
    scanCommandDir(join(base, 'commands'), src),
    scanSkillDir(join(base, 'skills'), src),
  ];
  // Project lists go first, so a project's `hi` hides the user's `hi`.
  return mergeCommands(...scan(join(root, '.claude'), 'project'), ...scan(configDir || join(home, '.claude'), 'user'));
}

const SCOPES = new Map<unknown, Source>([
  ['repo', 'project'],
  ['project', 'project'],
  ['user', 'user'],
  ['system', 'system'],
]);

/** From the answer to `skills/list`, of any shape. */
export function codexSkillsToCommands(answer: unknown): CmdEntry[] {
  // `Object` turns null or undefined into an empty object, which can be destructured without
  // throwing.
  const { data } = Object(answer);
  const skills = Array.isArray(data) ? data.flatMap((group) => (Array.isArray(group?.skills) ? group.skills : [])) : [];
  return mergeCommands(
    skills.flatMap((skill): CmdEntry[] => {
      const name = asText(skill?.name);
      // A null skill has no name and leaves here, before its fields are read directly. A missing
      // `enabled` counts as enabled.
      if (!name || skill.enabled === false) return [];
      const desc = asText(skill.interface?.shortDescription) || asText(skill.description);
      const src = SCOPES.get(skill.scope);
      return [{ name, desc, kind: 'skill', ...(src && { src }), invoke: `$${name}` }];
    }),
  );
}
