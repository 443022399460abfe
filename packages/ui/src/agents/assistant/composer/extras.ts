/*
 * Keeps each session's extras under its key in one store, outside the components, so that sending
 * can read and empty them too.
 */
import { create } from 'zustand';
import type { SourceSelection } from '../../../library/reading/index.ts';

export interface Skill {
  name: string;
  prompt: string;
}

/** What the assistant's composer holds besides text and pictures. */
export interface Extras {
  /** Card keys. */
  cards: string[];
  selections: SourceSelection[];
  skill?: Skill;
}

/**
 * One shared object: a new one for each call would look like a change to the hook at every check.
 */
const NONE: Extras = { cards: [], selections: [] };
const useAllExtras = create<Record<string, Extras | undefined>>(() => ({}));

export const extrasOf = (key: string): Extras => useAllExtras.getState()[key] ?? NONE;
export const useExtras = (key: string): Extras => useAllExtras((all) => all[key] ?? NONE);

export const setExtras = (key: string, fields: Partial<Extras>): void =>
  useAllExtras.setState({ [key]: { ...extrasOf(key), ...fields } });

/**
 * Joins with what is held, so extras that come back after a failed send don't replace newer ones.
 * A held skill stays, and passages with the same text as a held one are skipped.
 */
export function addExtras(key: string, { cards = [], selections = [], skill }: Partial<Extras>): void {
  const held = extrasOf(key);
  const isNew = ({ text }: SourceSelection) => !held.selections.some((other) => other.text === text);
  setExtras(key, {
    cards: [...new Set([...held.cards, ...cards])],
    selections: [...held.selections, ...selections.filter(isNew)],
    skill: held.skill ?? skill,
  });
}

export function takeExtras(key: string): Extras {
  const extras = extrasOf(key);
  useAllExtras.setState({ [key]: undefined });
  return extras;
}
