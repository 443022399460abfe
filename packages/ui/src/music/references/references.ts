/*
 * Reads the song's references from the project mirror, changes them and compares the mix with one
 * of them. Adding and measuring send the whole list through an engine tool and merge the returned
 * facts into the deliver view by id, while editing commits the metadata directly. Two module
 * variables outlive the calls: one remembers the project already measured, the other numbers
 * comparisons so that late replies can be told apart.
 */
import { tx } from '@lumivane/core/i18n';
import { PROJECT_ROW, type Reference, type ReferenceFacts, type ReferenceRegion } from '@lumivane/core/music';
import { commitGuardedEdit } from '../edits/index.ts';
import { canEditProject, currentProject, runProjectTool, type ToolOptions } from '../session/index.ts';
import { useDeliverView } from '../state/index.ts';

/** As many as the engine takes. */
export const MOST_REFERENCES = 12;
export const MOST_REGIONS = 24;
const REGION_SECONDS = 30;
const SHORTEST_REGION = 0.5;

/**
 * Rounds to whole milliseconds: 12.34567 becomes 12.346.
 */
export const roundSeconds = (seconds: number): number => Math.round(seconds * 1000) / 1000;

export const currentReferences = (): readonly Reference[] =>
  currentProject()?.mirror.getRow('project', PROJECT_ROW)?.metadata.references ?? [];

async function setReferences(references: object[], options?: ToolOptions): Promise<ReferenceFacts[] | undefined> {
  const project = currentProject();
  const reply = await runProjectTool('tessik_set_references', { references }, options);
  // If another project was opened during the wait, the reply is about the old one and is dropped.
  const facts = currentProject() === project ? reply?.references : undefined;
  if (facts)
    useDeliverView.setState(({ refInfo }) => ({
      refInfo: { ...refInfo, ...Object.fromEntries(facts.map((one) => [one.id, one])) },
    }));
  return facts;
}

export async function addReferences(paths: readonly string[]): Promise<void> {
  if (paths.length === 0) return;
  const before = currentReferences();
  // Ids are noted before the call, because the reply lists old and new references alike; the first
  // id not in this set is a new one and becomes selected.
  const known = new Set(before.map(({ id }) => id));
  const facts = await setReferences([...before, ...paths.map((path) => ({ path }))]);
  const fresh = facts?.find(({ id }) => !known.has(id));
  if (fresh) useDeliverView.setState({ refSel: fresh.id });
}

let measured: unknown;

/** Lengths and loudness of references that were there when the song was opened: setting them again changes nothing. */
export async function measureReferences(): Promise<void> {
  const references = currentReferences();
  const project = currentProject();
  if (measured === project || !canEditProject()) return;
  // Set before the wait, so a second call for the same project returns at once, even while the
  // first is running.
  measured = project;
  const { refInfo } = useDeliverView.getState();
  if (references.some(({ id }) => !refInfo[id])) await setReferences([...references], { quiet: true });
}

/** Changes one reference, whatever became of the others meanwhile; null takes it off the list. */
export function editReference(
  id: string,
  label: string,
  change: (reference: Reference) => Reference | null,
): Promise<boolean> {
  // A null from change becomes an empty array, which flatMap drops from the list.
  const references = currentReferences().flatMap((one) => (one.id === id ? (change(one) ?? []) : one));
  return commitGuardedEdit(
    { commands: [{ cmd: 'setMetadata', references }], label, snapshot: true },
    currentReferences,
  );
}

export function newReferenceRegion(
  { regions = [] }: Pick<Reference, 'regions'>,
  duration: number,
): ReferenceRegion | null {
  if (regions.length >= MOST_REGIONS) return null;
  // The new region starts where the last one ends, or at 0 when there are none, and not beyond the
  // end of the file.
  const start = Math.min(Math.max(0, ...regions.map(({ endSec }) => endSec)), duration);
  // Takes 30 seconds or what is left. From 20 of 100 seconds this gives 20 to 50; from 99.4 the
  // one-second minimum is cut back to 100, which leaves 0.6 and still passes the check below.
  const end = Math.min(start + Math.min(REGION_SECONDS, Math.max(1, duration - start)), duration);
  if (end - start < SHORTEST_REGION) return null;
  // After removals the count can point at an id still in use, so it moves up to the next free one.
  let number = regions.length + 1;
  while (regions.some(({ id }) => id === `r${number}`)) number++;
  return { id: `r${number}`, name: '', startSec: roundSeconds(start), endSec: roundSeconds(end) };
}

let comparison = 0;

/** What was compared before says nothing of other references. */
export function resetComparison(): void {
  // A new number makes every comparison still running out of date.
  comparison++;
  useDeliverView.setState({ comparing: false });
}

/** Renders the mix and measures it against the selected reference. */
export async function compareReference(): Promise<void> {
  resetComparison();
  const { refSel, ab, compareTap, compareBars } = useDeliverView.getState();
  const reference = currentReferences().find(({ id }) => id === refSel);
  if (!reference) return;
  // Taken after the reset above, so it stays equal only until the next reset or comparison.
  const attempt = comparison;
  useDeliverView.setState({ comparing: true });
  // The chosen region belongs to the A/B reference and means nothing if another one is selected.
  const region = ab.ref === reference.id ? reference.regions?.find(({ id }) => id === ab.region) : undefined;
  const reply = await runProjectTool('tessik_compare_reference', {
    referenceId: reference.id,
    tap: compareTap,
    ...(region && { regionId: region.id }),
    ...(compareBars ?? region?.mixBars),
  });
  // A stale reply must not touch comparing either, since a newer attempt may have set it.
  if (attempt !== comparison) return;
  useDeliverView.setState(({ compare }) => ({
    comparing: false,
    compare: reply ? { ...reply, referenceId: reference.id } : compare,
  }));
}

/**
 * Functions, so the text is translated when shown and not when the module loads.
 */
export const BAND_LABELS: Record<string, () => string> = {
  sub: () => tx('超低频'),
  low: () => tx('低频'),
  lowMid: () => tx('中低频'),
  mid: () => tx('中频'),
  highMid: () => tx('中高频'),
  high: () => tx('高频'),
};
