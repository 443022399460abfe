import { Folder } from 'lucide-react';
import { AddToSetRow } from './AddToSetRow.tsx';
import { PlaceList } from './PlaceList.tsx';
import type { SetRow } from './set-list.ts';

interface SetPickerProps {
  rows: readonly SetRow[];
  /** The set to which something is being added. */
  target: string | null;
  onPick: (set: string, name: string) => void;
}

/** The sets to which something can be added, in their folders. */
export function SetPicker({ rows, target, onPick }: SetPickerProps) {
  return (
    <PlaceList rows={rows}>
      {({ key, depth, pick, info, name }) => (
        <div style={{ paddingInlineStart: depth * 18 }}>
          {pick && info ? (
            <AddToSetRow set={info} busy={target === key} disabled={target !== null} onPick={() => onPick(key, name)} />
          ) : (
            <div className="place-folder">
              <Folder size={15} aria-hidden />
              {name}
            </div>
          )}
        </div>
      )}
    </PlaceList>
  );
}
