/*
 * Shows the git branch of the chat's project and keeps it current by asking at an interval. It
 * stays empty without a chosen project, while a clone is running or has failed, and when no branch
 * is known.
 */
import '../coding.css';
import { tx } from '@lumivane/core/i18n';
import { GitBranch } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useSession } from '../../chat/index.ts';
import type { ChatViewProps } from '../../chat-places/index.ts';
import { chosenProject } from '../../zarize/index.ts';
import { useCloneStore } from './clones.ts';
import { agent } from './git-status.ts';

/** The terminal and the agent can change the branch at any time, and reading it starts no program. */
const REFRESH_MS = 3000;

export default function BranchLabel({ sessionKey }: ChatViewProps) {
  const project = useSession(sessionKey, (session) => chosenProject(session) && session.project);
  const cloning = useCloneStore((clones) => clones[project ?? ''] !== undefined);
  // Keyed by folder, so after a switch of project the old answer can't pass for the new project's
  // branch.
  const [branches, setBranches] = useState<Record<string, string | null>>({});
  useEffect(() => {
    if (!project || cloning) return;
    const ask = (fresh: boolean) => agent().branches([project], fresh).then(setBranches, console.warn);
    void ask(true);
    // The first question asks for a fresh answer; these later ones don't, and they pause while the
    // window lacks the focus.
    const timer = setInterval(() => document.hasFocus() && ask(false), REFRESH_MS);
    return () => clearInterval(timer);
  }, [project, cloning]);
  const branch = project && !cloning && branches[project];
  if (!branch) return null;
  return (
    <span className="branch-label" title={tx('Git 分支：{branch}', { branch })}>
      <GitBranch size={13} aria-hidden />
      <span>{branch}</span>
    </span>
  );
}
