import { tx } from '@lumivane/core/i18n';
import { deliveryTargets } from '../places/index.ts';
import { missingCapability } from '../session/index.ts';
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
  missing: () => missingCapability('sync'),
  component: SyncTarget,
  action: SyncAction,
});

/** What this engine can't write is named with its reason, and has nothing inside. */
const nothing = () => null;
deliveryTargets.add({
  id: 'aaf',
  order: 4,
  label: () => 'AAF',
  missing: () => missingCapability('aaf') ?? tx('这个引擎没有这项功能'),
  component: nothing,
  action: nothing,
});
