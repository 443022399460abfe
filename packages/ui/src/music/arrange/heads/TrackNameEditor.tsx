/*
 * Shows a text field over a track's name and commits what was typed as one edit. Enter, Escape and
 * a blur all go through one function, which closes the editor first and then commits if the name
 * has changed.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect, useRef } from 'react';
import { isComposing, isWindowLeft } from '../../../kit/controls/index.ts';
import { commitEdit } from '../../edits/index.ts';

interface TrackNameEditorProps {
  trackId: string;
  name: string;
  onDone: () => void;
}

/** Renames a track in place. */
export function TrackNameEditor({ trackId, name, onDone }: TrackNameEditorProps) {
  const field = useRef<HTMLInputElement>(null);
  // Lets only the first ending count, since a blur may follow Enter or Escape.
  const done = useRef(false);
  useEffect(() => {
    field.current?.focus();
    field.current?.select();
  }, []);
  const end = (text: string) => {
    if (done.current) return;
    done.current = true;
    onDone();
    const next = text.trim();
    // An empty or unchanged name makes no edit.
    if (next && next !== name) void commitEdit([{ cmd: 'updateTrack', trackId, name: next }], tx('重命名轨道'));
  };
  return (
    <input
      ref={field}
      className="mu-th-name-edit mu-mx-text"
      aria-label={tx('重命名…')}
      defaultValue={name}
      onPointerDown={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
      onBlur={(event) => isWindowLeft(event) || end(event.currentTarget.value)}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (isComposing(event)) return;
        if (event.key === 'Enter') end(event.currentTarget.value);
        // Passing the old name closes the field without an edit.
        if (event.key === 'Escape') end(name);
      }}
    />
  );
}
