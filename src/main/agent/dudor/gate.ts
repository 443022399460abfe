import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { piPath } from '../../pi/index.ts';
import { notBotDir } from '../../workspace/index.ts';
import { permRules } from '../approvals/index.ts';
import { captureFile } from '../checkpoints/index.ts';
import { approveCall, configs } from '../config/index.ts';
import { alog } from '../log/index.ts';

/** Our tools that Pi has its own for, with its names for them. */
export const PI_NAMES = {
  read_file: 'read',
  write_file: 'write',
  edit_file: 'edit',
  bash: 'bash',
  list_dir: 'ls',
  grep: 'grep',
  glob: 'find',
};

const piToolName = (name: string) => Object.entries(PI_NAMES).find(([, own]) => own === name)?.[0] ?? name;

function titleOf(tool: string): string {
  if (tool === 'write_file') return tx('写入文件');
  return tool === 'edit_file' ? tx('修改文件') : tx('读取文件');
}

const quoted = (word: string) => `'${word.replaceAll("'", "'\\''")}'`;

/** Puts a call of Pi's through the same guard, rules and cards as our own tools, and keeps the file before a write. */
export async function gate(
  sid: string,
  root: string,
  name: string,
  input: Record<string, unknown>,
  signal: AbortSignal,
) {
  const tool = piToolName(name);
  const { botReadOnly, botEditOnly } = configs.get(sid) ?? {};
  if ((botReadOnly || botEditOnly) && tool !== 'read_file') throw new Error('Read-only delegation');
  const check = (tool: string, input: Record<string, unknown>, title: string, detail: string) =>
    approveCall(sid, { tool, input }, { tool, title, detail }, signal);
  const checkCommand = (command: string) => check('bash', { command }, tx('运行命令'), command);
  if (tool === 'bash') return checkCommand(String(input.command ?? ''));

  const given = typeof input.path === 'string' && input.path ? input.path : '.';
  const path = piPath(given, root, tool === 'read_file');
  const writes = tool === 'write_file' || tool === 'edit_file';
  if (writes) notBotDir(path, given);
  await check(tool, { ...input, path }, titleOf(tool), path === resolve(root, given) ? given : path);

  // Our own search leaves out the files that a rule protects. Pi's can't, so it is judged as the command that it is.
  const { deny, ask } = permRules();
  if (tool === 'grep' && deny.length + ask.length > 0 && statSync(path, { throwIfNoEntry: false })?.isDirectory())
    await checkCommand(`rg --hidden -e ${quoted(String(input.pattern))} ${quoted(path)}`);
  if (writes) await captureFile(sid, path, root).catch((error) => alog(sid, 'pi-snapshot', error.code ?? error.name));
}
