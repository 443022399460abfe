/*
 * Builds the mirror's hooks from the two React hooks passed in, and exports them for this package.
 */
import { createMirrorHooks } from '@lumivane/tessik-client/mirror';
import { useCallback, useSyncExternalStore } from 'react';

export const {
  useRow,
  useField,
  useTable,
  useFrom,
  useTrackRevision,
  useBarsRevision,
  useConnectionState,
  useProjectStatus,
} = createMirrorHooks({ useSyncExternalStore, useCallback });
