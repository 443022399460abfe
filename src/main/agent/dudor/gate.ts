import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import { mainToolOn } from '@lumivane/ai/plan';
import type { ToolOutput } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { alog, approveCall, configs, permRules } from '../../guard/index.ts';
import { type PiCall, piPath } from '../../pi/index.ts';
import { notBotDir } from '../../workspace/index.ts';
import { MAX_KEPT_DIFF, ownFile, tellLibrary, unifiedDiff } from '../../workspace-files/index.ts';
import { requireWorkingFolder } from '../chat-folders/index.ts';
import { captureFile, checkpoints, commandFiles } from '../checkpoints/index.ts';
import { planFor } from '../prompts/index.ts';
import { seenFiles } from '../seen-files/index.ts';
import { previewEdits, previewWhole } from './edits.ts';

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

const REVIEW_TOOLS = ['project_diff', 'project_files', 'read_file'];

const piToolName = (name: string) => Object.entries(PI_NAMES).find(([, own]) => own === name)?.[0] ?? name;

function titleOf(tool: string): string {
  if (tool === 'write_file') return tx('写入文件');
  return tool === 'edit_file' ? tx('修改文件') : tx('读取文件');
}

const quoted = (word: string) => `'${word.replaceAll("'", "'\\''")}'`;

/** Puts Pi's calls through the same guard, rules and cards as our own tools, and keeps each file before a write. */
export function createGate(sid: string, root: string) {
  /** The writes that were allowed, by call. */
  const writing = new Map<string, { path: string; diff?: string; endChange(): Promise<void> }>();
  /** By call, what is to be done when its command has ended. */
  const running = new Map<string, () => Promise<void>>();
  const seen = seenFiles(sid);

  /** Pi writes in place, so on a full disk the file would be gone with no copy of it. */
  const keep = (path: string) =>
    captureFile(sid, path, root).catch((error) => {
      alog(sid, 'pi-snapshot', error.code ?? error.name);
      if (['ENOSPC', 'EDQUOT', 'EFBIG'].includes(error.code)) throw error;
      return path;
    });

  async function check({ id, tool: name, input }: PiCall, signal: AbortSignal): Promise<void> {
    await requireWorkingFolder(root);
    const tool = piToolName(name);
    const { botReadOnly, botEditOnly } = configs.get(sid) ?? {};
    if (botReadOnly || botEditOnly) {
      // These are ours, and judge their calls themselves. Pi's own tool for reading has another name.
      if (REVIEW_TOOLS.includes(name) || (name === 'project_write' && !botReadOnly)) return;
      throw new Error('Read-only delegation');
    }
    const approve = (tool: string, input: Record<string, unknown>, title: string, detail: string) =>
      approveCall(sid, { tool, input }, { tool, title, detail }, signal);
    const approveCommand = (command: string) => approve('bash', { command }, tx('运行命令'), command);
    if (tool === 'bash') {
      const command = String(input.command ?? '');
      await approveCommand(command);
      return void running.set(id, await commandFiles.watch(sid, root, command));
    }

    const given = typeof input.path === 'string' && input.path ? input.path : '.';
    const path = piPath(given, root, tool === 'read_file');
    const shown = path === resolve(root, given) ? given : path;
    if (tool === 'write_file' || tool === 'edit_file') {
      notBotDir(path, given);
      const change = await (tool === 'edit_file' ? previewEdits : previewWhole)(path, input, root);
      const diff = unifiedDiff(shown, change);
      const isWhole = tool === 'write_file';
      // Of a file outside nothing is told before the user has allowed it.
      const needsReading = isWhole && mainToolOn(planFor(sid).bare)('read_file');
      if (needsReading && ownFile(path, root)) await seen.mayReplace(path, shown);
      await approve(tool, { ...input, path }, titleOf(tool), diff);
      if (needsReading) await seen.mayReplace(path, shown);
      const kept = await keep(path);
      const endChange = await seen.beginChange(path, isWhole);
      return void writing.set(id, { path: kept, endChange, ...(diff.length <= MAX_KEPT_DIFF && { diff }) });
    }
    await approve(tool, { ...input, path }, titleOf(tool), shown);
    if (tool === 'read_file') await seen.read(path);

    // Our own search leaves out the files that a rule protects. Pi's can't, so it is judged as the command that it is.
    const { deny, ask } = permRules();
    if (tool === 'grep' && deny.length + ask.length > 0 && statSync(path, { throwIfNoEntry: false })?.isDirectory())
      await approveCommand(`rg --hidden -e ${quoted(String(input.pattern))} ${quoted(path)}`);
  }

  /** What a call that has ended changed. */
  function ended({ id, isError }: { id: string; isError: boolean }): ToolOutput | undefined {
    void running.get(id)?.();
    running.delete(id);
    const write = writing.get(id);
    writing.delete(id);
    if (!write) return undefined;
    const { endChange, ...output } = write;
    tellLibrary(write.path);
    checkpoints.settle(sid, write.path).catch(() => {});
    if (!isError) void endChange();
    return isError ? undefined : output;
  }

  return { check, ended };
}
