import type { PressedKey } from '@lumivane/core/shortcuts';
import { preference } from '../preferences/index.ts';
import { shortcutEntry } from './catalog.ts';
import { comboOf, isMac, sameForm } from './combo.ts';

/** The bindings that the user chose, by shortcut; an empty one means none. All windows follow it at once. */
export const ownBindings = preference<Readonly<Record<string, string>>>('shortcuts', {}, (stored) =>
  typeof stored === 'object' && stored !== null
    ? Object.fromEntries(Object.entries(stored).filter(([, binding]) => typeof binding === 'string'))
    : undefined,
);

export const defaultBinding = (id: string): string => shortcutEntry(id)?.[isMac() ? 'mac' : 'other'] ?? '';

/** The binding in force; empty when there is none. */
export const bindingOf = (id: string): string => ownBindings.get()[id] ?? defaultBinding(id);

/** Gives a shortcut a binding, an empty one to have none, or null to return to the default. */
export function setBinding(id: string, binding: string | null): void {
  const { [id]: _, ...others } = ownBindings.get();
  ownBindings.set(binding === null || binding === defaultBinding(id) ? others : { ...others, [id]: binding });
}

/** Whether a key press is the shortcut's binding. */
export function matchShortcut(event: PressedKey, id: string): boolean {
  const binding = bindingOf(id);
  return binding !== '' && sameForm(binding) === comboOf(event);
}
