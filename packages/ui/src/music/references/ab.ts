/*
 * Decides which sound is heard, the mix or a reference, and builds the settings menu for it.
 * Changes go through setReferenceAb, which corrects them, stores them and asks the engine; the
 * answer then sets listening in the deliver view store. The counter asked is shared by setting and
 * refreshing, so that a late answer can't overwrite a newer choice.
 */
import { tx } from '@lumivane/core/i18n';
import type { Reference } from '@lumivane/core/music';
import type { MenuItem } from '../../kit/controls/index.ts';
import { currentProject, missingCapability, musicRequest, startMusicAudio } from '../session/index.ts';
import { type ReferenceAb, useDeliverView } from '../state/index.ts';
import { currentReferences } from './references.ts';

const MIX = 'mix';

/** By what the reference is made as loud as the mix. */
export const AB_MATCHES: readonly [ReferenceAb['matchBy'], label: () => string][] = [
  ['integrated', () => tx('整合响度')],
  ['region', () => tx('所选段落')],
  ['off', () => tx('不配平')],
];

/** Settings that name nothing that is gone; null when they were right. */
export function normalizeAb(ab: ReferenceAb, references: readonly Reference[]): ReferenceAb | null {
  // Works on a copy. If reference "a" is gone while it is heard and matched by region, the result
  // has ref and region null, matchBy 'integrated' and listening 'mix'.
  const next = { ...ab };
  const reference = references.find(({ id }) => id === ab.ref);
  if (ab.ref !== null && !reference) next.ref = null;
  if (!reference?.regions?.some(({ id }) => id === ab.region)) next.region = null;
  if (next.region === null && ab.matchBy === 'region') next.matchBy = 'integrated';
  if (ab.listening !== MIX && !references.some(({ id }) => id === ab.listening)) next.listening = MIX;
  const keys = ['ref', 'region', 'matchBy', 'listening'] as const;
  return keys.some((key) => next[key] !== ab[key]) ? next : null;
}

let asked = 0;

/** Hears a reference or the mix, with other settings if some are given. */
export async function setReferenceAb(change: Partial<ReferenceAb>, listen?: string): Promise<void> {
  const references = currentReferences();
  const merged = { ...useDeliverView.getState().ab, ...change };
  const ab = normalizeAb(merged, references) ?? merged;
  const wanted = listen ?? ab.listening;
  // An id that isn't in the list, or a missing capability, makes the request ask for the mix.
  const known = references.some(({ id }) => id === wanted) && missingCapability('references') === null;
  const project = currentProject();
  const attempt = ++asked;
  // Stored before the request, so the menu shows the new choice without waiting for the engine.
  useDeliverView.setState({ ab });
  // A failure to start the audio is swallowed, and the request is sent all the same.
  await startMusicAudio().catch(() => {});
  const last = await musicRequest<NonNullable<ReferenceAb['last']>>('transport.referenceAb', {
    listen: known ? wanted : MIX,
    matchBy: ab.matchBy,
    tap: ab.tap,
    ...(ab.region !== null && { regionId: ab.region }),
  });
  // An answer counts only if no later call was made and the same project is still open.
  if (!last || attempt !== asked || currentProject() !== project) return;
  useDeliverView.setState((view) => ({ ab: { ...view.ab, listening: last.listening, last } }));
}

/** Another window may have changed what is heard. */
export async function refreshAb(): Promise<void> {
  // Remembers the counter without raising it: a refresh never cancels a change under way, but a
  // change cancels the refresh.
  const attempt = asked;
  const last = await musicRequest<NonNullable<ReferenceAb['last']>>('transport.referenceAb', {}, { quiet: true });
  if (last && attempt === asked)
    useDeliverView.setState((view) => ({ ab: { ...view.ab, listening: last.listening, last } }));
}

export async function toggleAb(): Promise<void> {
  const { ab, refSel } = useDeliverView.getState();
  // The reference set for A/B comes first, then the selected one, then the first in the list;
  // without any, nothing happens.
  const ref = ab.ref ?? refSel ?? currentReferences()[0]?.id ?? null;
  if (ab.listening !== MIX) await setReferenceAb({}, MIX);
  else if (ref !== null) await setReferenceAb({ ref }, ref);
}

export function abMenuItems(references: readonly Reference[], ab: ReferenceAb): MenuItem[] {
  const shown = references.find(({ id }) => id === ab.ref) ?? references[0];
  const choice = (id: string, label: string, checked: boolean, run: () => unknown, disabled = false): MenuItem => ({
    id,
    label,
    checked,
    radio: true,
    disabled,
    run: () => void run(),
  });
  // Picking another reference switches the sound only if one is heard already; otherwise the mix
  // plays on and just the setting changes.
  const hears = ab.listening !== MIX;
  const regions = shown?.regions ?? [];
  // A region counts only together with its own reference, not with the first one shown as a
  // fallback.
  const region = ab.ref === shown?.id ? ab.region : null;
  const taps = [
    ['post', 'post_master', tx('母带后')],
    ['pre', 'pre_master', tx('母带前')],
  ] as const;
  return [
    { heading: tx('听哪一首') },
    ...references.map(({ id, name }) =>
      choice(`ref-${id}`, name || id, id === shown?.id, () =>
        setReferenceAb({ ref: id, region: null }, hears ? id : MIX),
      ),
    ),
    ...(regions.length > 0
      ? [
          { separator: true } as const,
          { heading: tx('段落') },
          choice('region-none', tx('整首'), region === null, () => setReferenceAb({ region: null })),
          ...regions.map(({ id, name }) =>
            choice(`region-${id}`, name || id, id === region, () => setReferenceAb({ ref: shown.id, region: id })),
          ),
        ]
      : []),
    { separator: true },
    { heading: tx('配平') },
    ...AB_MATCHES.map(([matchBy, label]) =>
      choice(
        `match-${matchBy}`,
        label(),
        ab.matchBy === matchBy,
        () => setReferenceAb({ matchBy }),
        matchBy === 'region' && region === null,
      ),
    ),
    { separator: true },
    { heading: tx('取点') },
    ...taps.map(([id, tap, label]) => choice(`tap-${id}`, label, ab.tap === tap, () => setReferenceAb({ tap }))),
  ];
}
