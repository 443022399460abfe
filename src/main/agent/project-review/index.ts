// What a delegated conversation with fewer rights works with. No model hands git a command line here.
import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { type FileHandle, mkdir, open, realpath, rm, stat } from 'node:fs/promises';
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import type { AgentTool } from '@earendil-works/pi-agent-core';
import { decodeText } from '@lumivane/core/text';
import { openRegular, placeOfOpen, readRegular } from '../../regular-files/index.ts';
import { inOrder, type Writing } from '../../save/index.ts';
import { wholeText } from '../../text-file/index.ts';
import { isInside } from '../../workspace/index.ts';
import { globTool } from '../../workspace-files/index.ts';
import { gitText, repositoryOf } from './repository.ts';

const MAX_TEXT = 64_000;
const READ_BYTES = 32_768;

/** Whether a rule of the user's keeps this file from agents. The path is relative to the project. */
export type IsHidden = (path: string) => Promise<boolean>;

const answer = (text: string) => ({ content: [{ type: 'text' as const, text }], details: undefined });

interface Declaration {
  name: string;
  label: string;
  description: string;
  properties?: Record<string, object>;
  optional?: string[];
}

function tool<Args>(
  { properties = {}, optional = [], ...declaration }: Declaration,
  run: (args: Args, signal?: AbortSignal) => Promise<string>,
): AgentTool {
  const required = Object.keys(properties).filter((name) => !optional.includes(name));
  return {
    ...declaration,
    parameters: { type: 'object', properties, required } as unknown as AgentTool['parameters'],
    execute: async (_id, args, signal) => answer(await run(args as Args, signal)),
  };
}

const isOutside = (path: string) => path === '..' || path.startsWith(`..${sep}`) || isAbsolute(path);

/** Some file systems take further spellings for git's own folder. */
function isGitName(segment: string): boolean {
  const plain = segment.replace(/[\u200c-\u200f\u202a-\u202e\u206a-\u206f\ufeff]/g, '').toLowerCase();
  return /^(?:\.git|git~\d+)[. ]*(?::.*)?$/.test(plain);
}

const outside = () => new Error('File is outside the delegated project');

/** Only what is open counts: another program may put a link in the path's place at any moment. */
async function readPart(root: string, path: string, offset: number, isHidden?: IsHidden): Promise<string> {
  const base = await realpath(root);
  const insideOf = (place: string | null) => {
    const inside = place === null ? '' : relative(base, place);
    if (!inside || isOutside(inside)) throw outside();
    return inside;
  };
  const real = await realpath(resolve(base, path));
  insideOf(real);
  if (!(await stat(real)).isFile()) throw new Error('Expected a regular file');
  const { file } = await openRegular(real);
  try {
    const inside = insideOf(placeOfOpen(real, file));
    if (await isHidden?.(inside)) throw new Error('A rule of the user keeps this file from agents');
    const bytes = Buffer.alloc(READ_BYTES);
    const { bytesRead } = await file.read(bytes, 0, READ_BYTES, Math.max(0, offset));
    return decodeText(bytes.subarray(0, bytesRead));
  } finally {
    await file.close();
  }
}

/** In the usual form, whatever the user likes to see in a terminal. */
const FORM = ['--no-color', '--src-prefix=a/', '--dst-prefix=b/'];
const DIFF = ['diff', '--no-ext-diff', '--no-textconv', '--ignore-submodules=all', ...FORM];

async function diffText(root: string, staged: boolean, isHidden?: IsHidden, signal?: AbortSignal): Promise<string> {
  const args = [...DIFF, ...(staged ? ['--cached'] : [])];
  const hidden: string[] = [];
  if (isHidden) {
    const names = await gitText(root, [...args, '--name-only', '--no-renames', '--relative', '-z', '--', '.'], signal);
    for (const name of names.split('\0').filter(Boolean)) if (await isHidden(name)) hidden.push(name);
  }
  const without = hidden.map((name) => `:(exclude,literal)${name}`);
  return gitText(root, [...args, ...(hidden.length > 0 ? ['--no-renames'] : []), '--', '.', ...without], signal);
}

async function listFiles(root: string, signal?: AbortSignal): Promise<string> {
  if (!(await repositoryOf(await realpath(root)))) return globTool('**/*', root);
  return gitText(root, ['ls-files', '--cached', '--others', '--exclude-standard', '--', '.'], signal);
}

/** All that a read-only delegation has. */
export const reviewTools = (root: string, isHidden?: IsHidden): AgentTool[] => [
  tool<{ staged: boolean }>(
    {
      name: 'project_diff',
      label: 'Git diff',
      description: 'Read staged or unstaged Git changes in the project.',
      properties: { staged: { type: 'boolean' } },
    },
    async ({ staged }, signal) => (await diffText(root, staged === true, isHidden, signal)).slice(0, MAX_TEXT),
  ),
  tool(
    {
      name: 'project_files',
      label: 'Project files',
      description: 'List tracked and unignored files in this project.',
    },
    async (_, signal) => (await listFiles(root, signal)).slice(0, MAX_TEXT),
  ),
  tool<{ path: string; offset?: number }>(
    {
      name: 'read_file',
      label: 'Read file',
      description: 'Read project file content from a byte offset (default 0, up to 32 KiB).',
      properties: { path: { type: 'string' }, offset: { type: 'integer', minimum: 0 } },
      optional: ['offset'],
    },
    ({ path, offset = 0 }) => readPart(root, path, offset, isHidden),
  ),
];

const MOST_DECODED = 20_000_000;
const linked = () => new Error('Linked directories cannot be edited in restricted mode');

async function makeFolders(base: string, folder: string): Promise<void> {
  let current = base;
  for (const segment of relative(base, folder).split(sep).filter(Boolean)) {
    current = join(current, segment);
    await mkdir(current).catch((error) => {
      if (error.code !== 'EEXIST') throw error;
    });
    if ((await realpath(current)) !== current) throw linked();
  }
}

/** A file that certainly lies beside the target. Its name is unknown, so no other folder can hold it too. */
async function openBeside(target: string, mode: number): Promise<{ file: FileHandle; path: string }> {
  const path = join(dirname(target), `.lumivane-${randomUUID()}`);
  const flags = constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | (constants.O_NOFOLLOW ?? 0);
  const file = await open(path, flags, mode);
  if ((await realpath(path).catch(() => null)) === path) return { file, path };
  await file.close();
  await rm(path, { force: true });
  throw linked();
}

/** Nothing is written through a link, also not through one that appears meanwhile. */
async function replaceFile(base: string, target: string, content: string, { move }: Writing): Promise<void> {
  await makeFolders(base, dirname(target));
  const former = await stat(target).catch(() => null);
  if (former && !former.isFile()) throw new Error('Expected a regular file');
  const known = former && former.size < MOST_DECODED ? await readRegular(target).catch(() => null) : null;
  const bytes = wholeText(known, content);
  const { file, path } = await openBeside(target, former ? former.mode & 0o777 : 0o600);
  try {
    try {
      await file.writeFile(bytes);
      await file.sync();
    } finally {
      await file.close();
    }
    await move(path, target);
  } finally {
    await rm(path, { force: true });
  }
}

export type BeforeWrite = (path: string, content: string, signal?: AbortSignal) => Promise<void>;

/** The same for one that may change files, but neither run commands nor touch git's own data. */
export const editProjectTools = (root: string, beforeWrite: BeforeWrite, isHidden?: IsHidden): AgentTool[] => [
  ...reviewTools(root, isHidden),
  tool<{ path: string; content: string }>(
    {
      name: 'project_write',
      label: 'Write project file',
      description: 'Create or replace a text file in the project. Git metadata and commands are unavailable.',
      properties: { path: { type: 'string' }, content: { type: 'string', maxLength: 1_000_000 } },
    },
    async ({ path, content }, signal) => {
      const base = await realpath(root);
      const target = resolve(base, path);
      const inside = relative(base, target);
      if (!inside) throw new Error('Expected a project file');
      const repository = await repositoryOf(base);
      const isGits = inside.split(sep).some(isGitName) || (repository && isInside(target, repository.gitDir));
      if (isOutside(inside) || isGits) throw new Error('Outside editable project files');
      await beforeWrite(target, content, signal);
      signal?.throwIfAborted();
      await inOrder([target], (writing) => replaceFile(base, target, content, writing));
      return `Wrote ${inside}`;
    },
  ),
];
