/*
 * Supplies what a conversation with the `pro` engine adds to the chat: slash commands, a status
 * bar and a menu of branches. The bar and the menu read the session by its key and render nothing
 * when they have nothing to show. The menu fetches its tree when no turn is running, indents it by
 * the forks above each node, and switches through the chat's own `switchBranch`.
 */
import './dudor.css';
import type { BranchNode, BranchTree as Tree } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { Check, GitBranch } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { branchTree, sessionOf, switchBranch, useSession, useStormInstall } from '../chat/index.ts';
import type { ChatViewProps, SlashItem } from '../chat-places/index.ts';
import { attempt, Dial } from '../composer/index.ts';

/**
 * Looked up at each call and asserted to be there, so calling it on a platform without an agent
 * throws.
 */
const agent = () => useAppStore.getState().platform!.agent!;

export async function commandItems(key: string): Promise<SlashItem[]> {
  const commands = sessionOf(key).engine === 'pro' ? await agent().proCommands(key) : [];
  return commands.map(({ name, description = '' }) => ({ name, desc: description, kind: 'skill' }));
}

/** The download of the runtime, and the lines that Pi's extensions show. */
export function DudorBar({ sessionKey }: ChatViewProps) {
  const { pct } = useStormInstall();
  const lines = Object.values(useSession(sessionKey, ({ extensions }) => extensions) ?? {}).flat();
  // Only null hides the line; a download at 0 percent is shown.
  if (pct !== null) lines.unshift(tx('正在下载 Dudor… {pct}%', { pct }));
  return lines.length > 0 ? <output className="dudor-bar">{lines.join('\n')}</output> : null;
}

/** By node, the places at or above it where the conversation parts. */
function forksAbove(nodes: BranchNode[]): Map<string | null, number> {
  // Roots share the parent null, so several roots count as a fork too.
  const siblings = Map.groupBy(nodes, ({ parent }) => parent);
  const forks = new Map<string | null, number>();
  // Parents must come before their children in `nodes`, or their count is read as 0. With root r,
  // its children a and b, and c as the only child of a: r gets 0, a and b get 1, and c keeps 1.
  for (const { id, parent } of nodes)
    forks.set(id, (forks.get(parent) ?? 0) + (siblings.get(parent)!.length > 1 ? 1 : 0));
  return forks;
}

export function BranchTree({ sessionKey }: ChatViewProps) {
  const isDudor = useSession(sessionKey, ({ engine }) => engine === 'pro');
  const running = useSession(sessionKey, ({ running }) => running);
  // False during a turn and the last message after it, so the effect below runs again when a turn
  // ends. An empty conversation gives undefined, which still fetches.
  const lastMessage = useSession(sessionKey, ({ running, messages }) => !running && messages.at(-1));
  const [known, setKnown] = useState<{ of: string; tree: Tree }>();
  useEffect(() => {
    if (!isDudor || lastMessage === false) return;
    // Cleared by the cleanup, so that a slow answer for an earlier session or message can't
    // overwrite a newer one.
    let isCurrent = true;
    branchTree(sessionKey).then((tree) => isCurrent && setKnown({ of: sessionKey, tree }), console.warn);
    return () => {
      isCurrent = false;
    };
  }, [sessionKey, isDudor, lastMessage]);
  // The tree of the session shown before may still be in the state, hence the comparison of keys.
  // If every node is on the current path there is nothing to switch to.
  if (!isDudor || known?.of !== sessionKey || known.tree.nodes.every(({ on }) => on)) return null;

  const { nodes, branches } = known.tree;
  const forks = forksAbove(nodes);
  return (
    <Dial name={tx('分支')} value={String(Math.max(branches, 2))} icon={GitBranch}>
      {(close) =>
        nodes.map(({ id, text, tip, on }) => (
          <button
            key={id}
            type="button"
            role="menuitemcheckbox"
            aria-checked={on}
            className="menu-item branch-item"
            style={{ paddingLeft: 9 + 14 * forks.get(id)! }}
            disabled={running}
            onClick={() => {
              close();
              if (!on) void attempt(() => switchBranch(sessionKey, tip));
            }}
          >
            <span className="menu-label">{text || '…'}</span>
            <span className="menu-mark">{on && <Check size={14} aria-hidden />}</span>
          </button>
        ))
      }
    </Dial>
  );
}
