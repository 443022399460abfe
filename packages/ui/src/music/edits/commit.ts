import { type Command, type Commit, REFUSALS, type RowName } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useAppStore } from '../../frame/app/index.ts';
import { currentProject, mayEditProject } from '../session/index.ts';
import { EDIT_CONFLICT, type EditRequest, type EditTransport, rejectionOf } from './commit-queue.ts';
import { editErrorText } from './error-text.ts';

const SETTLE_MS = 400;

/** Resolves once the mirror has moved past a version, or after a moment in which nothing came. */
function settled(project: ProjectClient, version: number): Promise<void> {
  if (project.version > version) return Promise.resolve();
  return new Promise((resolve) => {
    const end = () => {
      unsubscribe();
      clearTimeout(timer);
      resolve();
    };
    const timer = setTimeout(end, SETTLE_MS);
    const unsubscribe = project.mirror.subscribe(() => project.version > version && end());
  });
}

const refused = (code: string, message = '') => useAppStore.getState().showToast(editErrorText({ code, message }));

/** What the engine remarks on an edit that it has made, such as what has moved with it. */
function tellRemarks(commit: Commit | null): void {
  const remarks = new Set(commit?.issues.map(({ message }) => message));
  if (remarks.size > 0) useAppStore.getState().showToast([...remarks].join('；'));
}

/** Edits of the open project, for a `CommitQueue`. */
export function projectTransport(project: ProjectClient): EditTransport {
  return {
    send: ({ commands, label, expectedVersion }: EditRequest) =>
      project.transact(commands, { actor: 'human', label, expectedVersion }),
    version: () => project.version,
    whenVersion: (version) => project.whenVersion(version),
    settle: (version) => settled(project, version),
  };
}

/**
 * One edit on rows that others may change meanwhile. After a conflict it is sent again only while `guard`, a signature
 * of what it touches, has stayed the same. Failures are shown.
 */
export async function commitGuardedEdit(
  { commands, label, snapshot }: { commands: Command[]; label: string; snapshot: boolean },
  guard?: () => unknown,
): Promise<boolean> {
  const project = currentProject();
  if (!project || !mayEditProject()) return false;
  const before = JSON.stringify(guard?.());
  for (let first = true; ; first = false) {
    const { version } = project;
    try {
      const options = { actor: 'human', label, ...(snapshot && { expectedVersion: version }) };
      const { commit } = await project.transact(commands, options);
      tellRemarks(commit);
      if (commit) await project.whenVersion(commit.version).catch(() => {});
      return true;
    } catch (error) {
      const { code, message } = rejectionOf(error);
      if (code === REFUSALS.versionConflict && snapshot && first) {
        await settled(project, version);
        if (JSON.stringify(guard?.()) === before) continue;
        refused(EDIT_CONFLICT);
      } else refused(code, message);
      return false;
    }
  }
}

export interface Edited {
  version: number;
  created: RowName[];
}

/** One labelled edit of the open project. Gives its version, once the page shows it, or false after a refusal that was shown. */
export async function commitEdit(commands: Command[], label: string): Promise<Edited | false> {
  const project = currentProject();
  if (!project || commands.length === 0 || !mayEditProject()) return false;
  try {
    const { commit, version } = await project.transact(commands, { actor: 'human', label });
    tellRemarks(commit);
    if (commit) await project.whenVersion(commit.version).catch(() => {});
    return { version: commit?.version ?? version, created: commit?.outputs.flatMap((output) => output.created) ?? [] };
  } catch (error) {
    const { code, message } = rejectionOf(error);
    refused(code, message);
    return false;
  }
}
