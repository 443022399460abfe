// The library repoints its cards when a source is renamed or changes folder, but knows nothing of proposed ones.
import type { Change, Proposal } from '@lumivane/ai/reading-tools';
import type { Vault } from '@lumivane/core/library';
import { useAppStore } from '../../../frame/app/index.ts';
import { splitKey } from '../state/keys.ts';
import { sessionOf, useChatStore } from '../state/store.ts';
import { turns } from '../state/turns.ts';
import { onChatLoaded } from './hooks.ts';
import { setProposals } from './proposals.ts';

type Cited = { source?: string; parts?: { source?: string }[] };

function repointed(proposal: Proposal, follow: (path: string) => string): Proposal {
  // Rebuilds a place and, through `parts`, those nested in it. The conditional spreads keep a
  // place without a source or parts from gaining these keys.
  const cite = <Place extends Cited>(place: Place): Place => ({
    ...place,
    ...(place.source && { source: follow(place.source) }),
    ...(place.parts && { parts: place.parts.map(cite) }),
  });
  const inChange = (change: Change): Change => {
    if (change.kind === 'add') return { ...change, card: cite(change.card) };
    return change.kind === 'edit' ? { ...change, before: cite(change.before), after: cite(change.after) } : change;
  };
  const { change, entry } = proposal;
  return { ...proposal, change: inChange(change), entry: { ...entry, places: entry.places?.map(cite) } };
}

function repointProposals(key: string): void {
  const { vault } = useAppStore.getState();
  const { ops, running } = sessionOf(key);
  // A turn that is running but not in `turns` is not run by this window, so its proposals are left
  // alone.
  if (!vault || !ops || (running && !turns.has(key))) return;
  let moved = false;
  // Sets `moved` as a side effect, so the mapping below must finish before `moved` is tested. If
  // a.pdf is now at b/a.pdf, one such citation is enough to store the whole new list; with no path
  // changed, nothing is written.
  const follow = (path: string) => {
    const now = vault.presentPath(splitKey(key).collection, path);
    moved ||= now !== path;
    return now;
  };
  const proposals = ops.map((proposal) => repointed(proposal, follow));
  if (moved) setProposals(key, proposals);
}

export function followMovedSources(): void {
  const repointAll = () => Object.keys(useChatStore.getState().sessions).forEach(repointProposals);
  let stop: (() => void) | undefined;
  // Ends the subscription to the former vault first; with no vault, `stop` becomes undefined and
  // nothing is watched.
  const watch = (vault?: Vault | null) => {
    stop?.();
    stop = vault?.subscribe(repointAll);
  };
  watch(useAppStore.getState().vault);
  useAppStore.subscribe(({ vault }, before) => vault !== before.vault && watch(vault));
  // Conversations loaded later are checked by this hook, those already in the store by the pass
  // below.
  onChatLoaded(repointProposals);
  repointAll();
}
