import { useAppStore } from '../../../frame/app/index.ts';

/** Selects a card and puts the cursor into its note. */
export function writeNote(card: string): void {
  const { selectCard, patch } = useAppStore.getState();
  selectCard(card);
  patch({ inspectorOpen: true, inspectorTab: 'card' });
  window.dispatchEvent(new Event('kq:focus-note'));
}
