/*
 * Registers three delivery targets as a side effect of being imported, each with a form and the
 * action that runs it. They take the places 2 to 4 in the order.
 */
import { tx } from '@lumivane/core/i18n';
import { deliveryTargets } from '../places/index.ts';
import { missingCapability } from '../session/index.ts';
import { AafAction, AafTarget } from './AafTarget.tsx';
import { ExportActionButton } from './ExportActionButton.tsx';
import { InteropTarget } from './InteropTarget.tsx';
import { SyncAction, SyncTarget } from './SyncTarget.tsx';

deliveryTargets.add({
  id: 'interop',
  order: 2,
  label: () => tx('互通格式'),
  component: InteropTarget,
  action: ExportActionButton,
});

deliveryTargets.add({
  id: 'sync',
  order: 3,
  label: () => tx('同步文档'),
  // Asked anew at each call, so the answer isn't fixed when the module loads.
  missing: () => missingCapability('sync'),
  component: SyncTarget,
  action: SyncAction,
});

deliveryTargets.add({
  id: 'aaf',
  order: 4,
  label: () => 'AAF',
  missing: () => missingCapability('aaf'),
  component: AafTarget,
  action: AafAction,
});
