import { lazy } from '../kit/controls/index.ts';
import { useBotsHere } from './presence.ts';
import { useScreenView } from './watching.ts';

const BotScreenView = lazy(async () => ({ default: (await import('./screen/index.ts')).BotScreenView }));
const BotApprovalDock = lazy(async () => ({ default: (await import('./cards/index.ts')).BotApprovalDock }));

/** What bots lay over the page: cards that wait, and a screen that its owner looks at. */
export default function BotsLayer() {
  const here = useBotsHere((state) => state.here);
  const isWatching = useScreenView(({ bot }) => bot !== null);
  return (
    <>
      {here && <BotApprovalDock />}
      {isWatching && <BotScreenView />}
    </>
  );
}
