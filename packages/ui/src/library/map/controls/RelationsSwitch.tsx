/*
 * Draws a toggle button that keeps no state itself: `on` decides how it looks and what it
 * announces, and a click asks showRelations for the opposite.
 */
import { tx } from '@lumivane/core/i18n';
import { Waypoints } from 'lucide-react';
import { showRelations } from '../edits.ts';

/** Changes between a map's tree and its relations. */
export function RelationsSwitch({ mapKey, on }: { mapKey: string; on: boolean }) {
  return (
    <button
      type="button"
      className={on ? 'map-pill brief on' : 'map-pill brief'}
      title={tx('关系视图')}
      aria-label={tx('关系视图')}
      aria-pressed={on}
      onClick={() => void showRelations(mapKey, !on)}
    >
      <Waypoints size={14} aria-hidden />
      <span>{tx('关系')}</span>
    </button>
  );
}
