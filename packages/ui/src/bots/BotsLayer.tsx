import { lazy } from '../kit/controls/index.ts';
import { useBotsHere } from './presence.ts';

const BotApprovalDock = lazy(async () => ({ default: (await import('./cards/index.ts')).BotApprovalDock }));

/** What bots lay over the page while their cards wait. */
export default function BotsLayer() {
  const here = useBotsHere((state) => state.here);
  return here && <BotApprovalDock />;
}
