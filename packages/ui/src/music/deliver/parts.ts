/*
 * Registers the delivery dialog, its two targets, the freeze menu items and the freeze progress
 * overlay. It exports nothing: importing it has the effect, so that import must stay even though
 * it looks unused.
 */
import { tx } from '@lumivane/core/i18n';
import { deliveryTargets, dialogs, overlays, trackMenu } from '../places/index.ts';
import { missingCapability } from '../session/index.ts';
import { FreezeProgress } from './FreezeProgress.tsx';
import { freezeItems } from './freeze.ts';
import { MasterDeliveryDialog } from './MasterDeliveryDialog.tsx';
import { MasterAction, MasterTarget } from './MasterTarget.tsx';
import { StemsAction, StemsTarget } from './StemsTarget.tsx';

dialogs.add({ id: 'deliver', component: MasterDeliveryDialog });
deliveryTargets.add({ id: 'master', label: () => tx('母带交付'), component: MasterTarget, action: MasterAction });
deliveryTargets.add({
  id: 'stems',
  order: 1,
  // A function delays the translation until the label is asked for, instead of fixing it at
  // import.
  label: () => tx('分轨'),
  missing: () => missingCapability('stems'),
  component: StemsTarget,
  action: StemsAction,
});
trackMenu.add({ id: 'freeze', order: 10, items: freezeItems });
overlays.add({ id: 'freezing', component: FreezeProgress });
