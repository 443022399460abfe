import { useEffect, useState } from 'react';
import { type AppState, useAppStore } from '../../frame/app/index.ts';

function leadsTo({ navTarget, vault }: AppState, set: string, path: string): boolean {
  if (!navTarget) return false;
  if (!('card' in navTarget)) return navTarget.source === path;
  const card = vault?.card(navTarget.card);
  return card?.set === set && card.source === path;
}

/** Whether a source shows its editor. A card that leads into the source brings back the reader, which has its place. */
export function useEditing(set: string, path: string): [isEditing: boolean, setEditing: (on: boolean) => void] {
  const [isEditing, setEditing] = useState(false);
  useEffect(
    () =>
      useAppStore.subscribe((app, before) => {
        if (app.navTarget !== before.navTarget && leadsTo(app, set, path)) setEditing(false);
      }),
    [set, path],
  );
  return [isEditing, setEditing];
}
