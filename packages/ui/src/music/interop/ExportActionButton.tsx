/*
 * Draws the button that starts, shows and cancels the export of the formats ticked in the shared
 * interop form. The choice and the busy flag come from useProducePanel, the progress from
 * useInteropResult.
 */
import { tx } from '@lumivane/core/i18n';
import { ExportAction } from '../deliver/ExportAction.tsx';
import { canRunMusicTools, missingCapability } from '../session/index.ts';
import { useProducePanel } from '../state/index.ts';
import { INTEROP_FORMATS } from './exports.ts';
import { cancelInterop, exportInterop, useInteropResult } from './run.ts';

/** Starts the export of the exchange formats. */
export function ExportActionButton() {
  const { formats } = useProducePanel((panel) => panel.interop);
  const busy = useProducePanel((panel) => panel.interopBusy);
  const progress = useInteropResult((result) => result.progress);
  // One usable format is enough. An id can stay in formats while its capability is missing, so
  // being ticked alone doesn't count.
  const chosen = INTEROP_FORMATS.some(({ id, needs }) => formats.includes(id) && !(needs && missingCapability(needs)));
  return (
    <ExportAction
      act="export-interop"
      label={tx('导出')}
      busy={busy}
      progress={progress}
      disabled={!canRunMusicTools() || !chosen}
      onRun={() => void exportInterop()}
      onCancel={cancelInterop}
    />
  );
}
