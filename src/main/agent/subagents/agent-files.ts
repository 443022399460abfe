import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { PHONE_AGENT } from '@lumivane/ai/phone';
import { type AgentDef, BUILTIN_AGENTS, parseAgentFile } from '@lumivane/ai/subagents';
import { currentVaultRoot } from '../../library/index.ts';
import { readRegularFile } from '../../workspace-files/index.ts';

const MAX_FILE_BYTES = 1_000_000;

/** The names, less the extension, of a folder's files of one kind. None when it can't be listed. */
export const namesIn = async (folder: string, extension: string): Promise<string[]> =>
  (await readdir(folder).catch(() => []))
    .filter((name) => name.endsWith(extension))
    .map((name) => name.slice(0, -extension.length))
    .sort();

/** Undefined for what is missing, huge, or no regular file. */
export const readDefinition = (path: string): Promise<string | undefined> =>
  readRegularFile(path, MAX_FILE_BYTES).then(String, () => undefined);

async function agentsIn(folder: string, source: AgentDef['source']): Promise<AgentDef[]> {
  const read = async (name: string) =>
    parseAgentFile((await readDefinition(join(folder, `${name}.md`))) ?? '', name, source);
  return (await Promise.all((await namesIn(folder, '.md')).map(read))).filter((def) => def !== null);
}

/** The types of subagents. A definition nearer to the project replaces an earlier one of the same name. */
export async function loadAgents(root: string | undefined, phone: boolean): Promise<AgentDef[]> {
  const library = currentVaultRoot();
  const lists = await Promise.all([
    [...BUILTIN_AGENTS(), ...(phone ? [PHONE_AGENT()] : [])],
    library ? agentsIn(join(library, 'agents'), 'library') : [],
    agentsIn(join(homedir(), '.claude', 'agents'), 'user'),
    ...(root ? ['.claude', '.lumivane'].map((folder) => agentsIn(join(root, folder, 'agents'), 'project')) : []),
  ]);
  return [...new Map(lists.flat().map((def) => [def.name, def])).values()];
}
