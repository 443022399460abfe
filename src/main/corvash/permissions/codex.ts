import { normalizePerm } from '@lumivane/ai/guard';
import { textOf } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { CodexChange } from '../output/index.ts';
import { folderChange, type Gated, gated } from './gated.ts';

export type CodexSandbox = 'read-only' | 'workspace-write' | 'danger-full-access';

/** With `untrusted` every change reaches our guard, which applies the level. The sandbox is a second barrier. */
export function codexPolicy(level: unknown, root: string, delegatedReadOnly = false) {
  const perm = delegatedReadOnly ? 'plan' : normalizePerm(level);
  const policy = (sandbox: CodexSandbox, sandboxPolicy: object) => ({
    approvalPolicy: delegatedReadOnly ? 'never' : 'untrusted',
    sandbox,
    sandboxPolicy,
  });
  if (perm === 'plan') return policy('read-only', { type: 'readOnly', networkAccess: false });
  if (perm === 'bypass') return policy('danger-full-access', { type: 'dangerFullAccess' });
  return policy('workspace-write', {
    ...{ type: 'workspaceWrite', writableRoots: [root], networkAccess: false },
    ...{ excludeTmpdirEnvVar: false, excludeSlashTmp: false },
  });
}

/** All of them must be allowed. A move gives two: once accepted, Codex writes its target even outside the sandbox. */
export const codexFileChangeToPerms = (changes: CodexChange[], reason?: string | null): Gated[] =>
  changes.flatMap((change) => {
    const { path, kind, diff } = change ?? {};
    const [from, to] = [textOf(path), textOf(kind?.move_path)];
    const detail = `${from}${to && ` → ${to}`}\n\n${textOf(diff)}${reason ? `\n\n${reason}` : ''}`;
    const write = (path: string) => gated('write_file', { path }, tx('写入文件'), detail);
    const title = kind?.type === 'delete' ? tx('删除文件') : tx('修改文件');
    return [
      kind?.type === 'add' ? write(from) : gated('edit_file', { path: from }, title, detail),
      ...(to ? [write(to)] : []),
    ];
  });

const WRAPPER = /^[ \t\r\n]*(?:\/(?:usr\/)?bin\/)?(?:ba|z)?sh[ \t]+-l?c[ \t]+/;
/** Codex joins bare, single-quoted and double-quoted stretches into one word. */
const STRETCH = /([\w@%+=:,./\]-]+)|\\(')|'([^']*)'|"([^"\\$`]*(?:\\.[^"\\$`]*)*)"/gy;

/**
 * The command inside Codex's login shell. Any other shape stays as it is, and the guard asks. So does one with a bare
 * `$` or backtick between double quotes: that is expanded before the inner quotes mean anything.
 */
export function unwrapShell(command: string): string {
  const word = command.replace(WRAPPER, '');
  const stretches = word === command ? [] : [...word.matchAll(STRETCH)];
  const length = stretches.reduce((sum, [whole]) => sum + whole.length, 0);
  if (length === 0 || /[^ \t\r\n]/.test(word.slice(length))) return command;
  return stretches
    .map(([, bare, quote, single, double]) => bare ?? quote ?? single ?? double!.replace(/\\(["\\$`])/g, '$1'))
    .join('');
}

interface CodexCommand {
  command?: string | null;
  cwd?: string | null;
  reason?: string | null;
  network?: { host?: string; protocol?: string } | null;
}

/** Input to a running command. The guard would allow an empty line; this it can't make out, so it asks. */
const UNSEEN_INPUT = '<stdin>';

/** The guard judges the inner command; the card shows it as Codex sent it. `root` spares it a needless `cd`. */
export function codexCommandToPerm({ command, cwd, reason, network }: CodexCommand, root?: string): Gated {
  const raw = textOf(command);
  const judged = raw.trim() ? folderChange(textOf(cwd), root) + unwrapShell(raw) : UNSEEN_INPUT;
  const host =
    network?.host && `${tx('联网')}${tx('：')}${network.protocol ? `${network.protocol}://` : ''}${network.host}`;
  const detail = [raw || tx('向运行中的命令输入'), host, reason, cwd].filter(Boolean).join('\n');
  return gated('bash', { command: judged }, tx('运行命令'), detail);
}
