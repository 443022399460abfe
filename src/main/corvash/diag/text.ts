/*
 * Builds the plain text of a diagnostics report from values that the caller has gathered: a
 * header, one section for each shell, then the folders of the PATH. Paths, launch arguments, error
 * output and PATH folders pass through scrub with the home folder of the input, so nothing is read
 * from the machine here except the clock when no time is given.
 */
import type { ShellId, ShellInfo, ShellState } from '@lumivane/core/channels';
import { type Launch, STDERR_KEEP } from './launches.ts';
import { scrub } from './scrub.ts';

export type DiagShell = Omit<ShellInfo, 'state' | 'badges' | 'extra'> & { state: ShellState | 'unchecked' };

export interface DiagInput {
  appVersion: string;
  platform: string;
  arch: string;
  osRelease?: string;
  shells: DiagShell[];
  /**
   * Keyed by shell id, whereas the launch record is keyed by executable path; the caller
   * translates.
   */
  launch: Record<ShellId, Launch | undefined>;
  stderr: Record<ShellId, string | undefined>;
  pathVar: string;
  pathSep: string;
  home: string;
  now?: number;
}

/**
 * Repeats and empty entries go before scrubbing: "/usr/bin::/Users/jane/bin:/usr/bin" gives two
 * folders, the second shown as ~/bin.
 */
export const pathDirs = (pathVar: string, separator: string, home: string): string[] =>
  [...new Set(pathVar.split(separator).map((dir) => dir.trim()))].filter(Boolean).map((dir) => scrub(dir, home));

const timeOf = (at: number) => new Date(at).toISOString();

function linesOf({ id, name, state, version, path, tested, broken, recommended }: DiagShell, input: DiagInput) {
  const clean = (text: string) => scrub(text, input.home);
  const launch = input.launch[id];
  const errors = clean(input.stderr[id] ?? '').trim();
  const compat = [
    tested ? 'tested' : 'untested',
    broken && 'known-broken',
    recommended && `recommended ${recommended}`,
  ];
  // Compatibility is told only for a shell that was found, in state ok or old; for the others the
  // line is left out.
  return [
    `## ${name} (${id})`,
    `state: ${state}`,
    `version: ${version || '-'}`,
    `path: ${path ? clean(path) : '-'}`,
    ...(state === 'ok' || state === 'old' ? [`compat: ${compat.filter(Boolean).join(', ')}`] : []),
    `last launch: ${launch ? `${timeOf(launch.at)}  ${launch.args.map(clean).join(' ')}` : '-'}`,
    'stderr (last 4KB):',
    errors.slice(-STDERR_KEEP) || '(empty)',
    '',
  ];
}

/** The text that a user sends along with a report. */
export function buildDiagnostics(input: DiagInput): string {
  const dirs = pathDirs(input.pathVar, input.pathSep, input.home);
  return [
    '# Lumivane Corvash diagnostics',
    `time: ${timeOf(input.now ?? Date.now())}`,
    `lumivane: ${input.appVersion}`,
    `os: ${[input.platform, input.arch, input.osRelease].filter(Boolean).join(' ')}`,
    '',
    ...input.shells.flatMap((shell) => linesOf(shell, input)),
    `## PATH (${dirs.length} dirs)`,
    ...dirs,
    '',
  ].join('\n');
}
