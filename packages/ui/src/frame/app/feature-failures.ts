import { create } from 'zustand';
import { cleanErrorText } from './error-text.ts';

/** Why features failed, by their name. The window says so until the user closes the notice. */
export const useFailures = create<ReadonlyMap<string, string>>(() => new Map());

type Names = Record<string, () => string>;
let loadNames = async (): Promise<Names> => ({});

/** Sets where the features' names for people come from, by folder. */
export function nameFeaturesWith(load: () => Promise<Names>): void {
  loadNames = load;
}

const reported = new Set<string>();

/** Tells the user, once for each feature. Also good while a view renders. */
export function featureFailed(feature: string, error: unknown): void {
  if (reported.has(feature)) return;
  reported.add(feature);
  console.error(`The feature "${feature}" has failed.`, error);
  const show = ({ [feature]: name }: Names) =>
    useFailures.setState((all) => new Map([...all, [name?.() ?? feature, cleanErrorText(error)]]), true);
  // Later, since the names are not set yet while features register.
  Promise.resolve()
    .then(() => loadNames())
    .then(show, () => show({}));
}

let registering = '';

/** Runs a feature's `register.ts`: the build puts each into such a call, so that one that fails stops no other. */
export function registerFeature(name: string, register: () => void): void {
  registering = name;
  try {
    register();
  } catch (error) {
    featureFailed(name, error);
  }
  registering = '';
}

/** What a feature has registered, with the feature's name. */
export type Registered<Entry> = Entry & { feature: string };

export const registered = <Entry>(entry: Entry): Registered<Entry> => ({ ...entry, feature: registering });

/** Whether an entry is offered in this state. One that fails to tell is not. */
export function isOffered<State>(entry: Registered<{ when?: (state: State) => boolean }>, state: State): boolean {
  try {
    return entry.when?.(state) ?? true;
  } catch (error) {
    featureFailed(entry.feature, error);
    return false;
  }
}
