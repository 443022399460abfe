/*
 * Asks for one pitch and hands it to setRapMode, together with the notes and the mode from the
 * dialog record. The choice lives only in this dialog until it is confirmed, and cancelling drops
 * it.
 */
import { tx } from '@lumivane/core/i18n';
import { pitchName, type VocalMode } from '@lumivane/core/music';
import { useState } from 'react';
import { DialogSelectField, MusicDialog } from '../../dialogs/index.ts';
import type { DialogRecord } from '../../state/index.ts';
import { setRapMode } from './tools.ts';

/**
 * 36 to 84, both included: 48 semitone steps, or four octaves. The starting pitch of 60 has to be
 * among them to show as chosen.
 */
const PITCHES = Array.from({ length: 49 }, (_, step) => 36 + step);

/** Spoken notes that are to be sung again need a pitch. */
export function RapPitchDialog({ dialog, onClose }: { dialog: DialogRecord; onClose: () => void }) {
  const { trackId, noteIds, mode } = dialog as unknown as { trackId: string; noteIds: string[]; mode: VocalMode };
  const [pitch, setPitch] = useState(60);
  return (
    <MusicDialog
      name="rap-pitch"
      title={tx('这些音唱在哪个音高？')}
      onClose={onClose}
      foot={
        <>
          <button type="button" className="btn" onClick={onClose}>
            {tx('取消')}
          </button>
          <button
            type="button"
            className="btn p"
            onClick={() => {
              // Closes first and does not wait for setRapMode, so its outcome cannot appear here.
              onClose();
              void setRapMode(trackId, noteIds, mode, pitch);
            }}
          >
            {tx('应用')}
          </button>
        </>
      }
    >
      <DialogSelectField
        label={tx('音高')}
        value={pitch}
        options={PITCHES.map((each) => [each, pitchName(each)] as const)}
        onChange={setPitch}
      />
    </MusicDialog>
  );
}
