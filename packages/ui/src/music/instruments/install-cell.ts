/*
 * Works out the one state that an install cell shows from a pack, its job and, for a row inside
 * the pack, an instrument. A job that waits, runs, is paused or has failed decides first;
 * otherwise the pack's status and the instrument's own flags do.
 */
import type { LibraryError, LibraryInstrument, LibraryJob, LibraryPack } from '@lumivane/core/music';

export interface InstallCell {
  state:
    | 'queued'
    | 'downloading'
    | 'paused'
    | 'installing'
    | 'failed'
    | 'available'
    | 'installed'
    | 'mounted'
    | 'partial'
    | 'update'
    | 'manual'
    | 'unavailable';
  /** From 0 to 1, where it is known. */
  progress?: number;
  error?: LibraryError;
}

/** What an install cell shows: the running job first, then what is there. Null where there is no cell. */
export function installCellState(
  pack: LibraryPack,
  job?: LibraryJob,
  instrument?: LibraryInstrument,
): InstallCell | null {
  const { state } = pack.status;
  // The only instrument of a pack counts as the pack itself and takes its state.
  const isOneOfMany = instrument !== undefined && pack.instrumentCount > 1;
  if (isOneOfMany && !instrument.installableAlone && !instrument.installed) return null;
  switch (job?.state) {
    case 'queued':
    case 'installing':
      return { state: job.state };
    case 'downloading':
    case 'paused': {
      const { bytesDone, bytesTotal } = job.progress;
      // An unknown total gives no progress, which also avoids dividing by zero. 30 of 120 bytes
      // give 0.25, and a surplus stays at 1.
      return { state: job.state, ...(bytesTotal > 0 && { progress: Math.min(1, bytesDone / bytesTotal) }) };
    }
    case 'failed': {
      const error = job.error ?? undefined;
      if (error?.code === 'manual_download' || error?.code === 'no_source') return { state: 'manual', error };
      return { state: error?.code === 'consent_required' ? 'available' : 'failed', error };
    }
  }
  const isOwn = state === 'mounted' || state === 'user';
  if (isOwn) return { state: 'mounted' };
  if (!isOneOfMany) return { state };
  if (instrument.installed) return { state: 'installed' };
  return { state: state === 'unavailable' || state === 'manual' ? state : 'available' };
}
