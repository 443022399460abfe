import { createMirrorHooks } from '@lumivane/tessik-client/mirror';
import { useCallback, useSyncExternalStore } from 'react';

export const { useRow, useField, useTable, useTrackRevision, useBarsRevision, useConnectionState, useProjectStatus } =
  createMirrorHooks({ useSyncExternalStore, useCallback });
