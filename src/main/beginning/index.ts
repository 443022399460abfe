import { langTag } from '@lumivane/core/i18n';
import {
  exitNow,
  isPackaged,
  launchBrowser,
  setSwitches,
  systemLocales,
  takeInstanceLock,
} from '@lumivane/runtime/launch';
import { settleDataFolder, tidyAfterKills, unsettledDataFolder } from '../data-folder/index.ts';
import { useFirstLang } from '../language-choice/index.ts';
import { launchData } from '../launch-data/index.ts';

export { abandonLaunch } from '@lumivane/runtime/launch';

// Loading this folder settles the language, so that whatever loads later may compute texts at once.
useFirstLang(unsettledDataFolder(), systemLocales);

function readSwitches(): void {
  const { KQ_DEBUG_PORT, KQ_TEST_HOST_RULES } = process.env;
  if (KQ_DEBUG_PORT) setSwitches({ debugPort: Number(KQ_DEBUG_PORT) });
  if (KQ_TEST_HOST_RULES && !isPackaged()) setSwitches({ hostRules: KQ_TEST_HOST_RULES });
}

async function takeFirstSteps(): Promise<void> {
  const data = launchData();
  settleDataFolder();
  readSwitches();
  if (!(await takeInstanceLock(data))) {
    console.log('Lumivane is running already: look for its window.');
    return exitNow(0);
  }
  // Who takes the browser over hears why there is none.
  await launchBrowser(langTag()).catch(() => {});
  void tidyAfterKills();
}

let begun: Promise<void> | undefined;

/**
 * What has to come before the browser, and its launch: with few modules, since all others load while it starts. Ends the
 * process when the data folder belongs to a running application, which then has heard of this launch.
 */
export function begin(): Promise<void> {
  begun ??= takeFirstSteps();
  return begun;
}
