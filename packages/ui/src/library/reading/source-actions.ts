import type { SourceEntry } from '@lumivane/core/library';

/** Something that a feature offers in the menu of a source. */
export interface SourceAction {
  id: string;
  label: () => string;
  when: (source: SourceEntry) => boolean;
  /** Says itself what goes wrong. */
  run: (source: SourceEntry) => unknown;
}

const actions: SourceAction[] = [];

export const registerSourceAction = (action: SourceAction): void => void actions.push(action);

export const sourceActions = (source: SourceEntry): SourceAction[] => actions.filter(({ when }) => when(source));
