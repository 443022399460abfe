import type { DesktopProvider } from '@lumivane/ai/bots/ports';
import { validateSteps } from '@lumivane/ai/desktop';
import { tx } from '@lumivane/core/i18n';
import { desktopCore } from '../../desktop/index.ts';

/** Other programs for one conversation of a bot, on the one core that Zarize uses too. */
export async function desktop(key: string): Promise<DesktopProvider> {
  const core = await desktopCore();
  return {
    apps: () => core.apps(key),
    launch: (app, signal) => core.launch(key, app, signal),
    observe: (options, signal) => core.observe(key, options, signal),
    async act(options, signal) {
      const checked = validateSteps(options.steps);
      // Its owner may have answered hours after the window was read.
      if (checked.ok) await core.sameStill(key, options.snapshot_id, checked.steps, signal);
      return (await core.act(key, options, signal)).text;
    },
    screen: (options, signal) => core.screen(key, options, signal),
    screenshot: (options, signal) => core.screenshot(key, options, signal),
    describe: (snapshot, refs) => core.describe(key, snapshot, refs),
    snapshotApp: (snapshot) => core.snapshotApp(key, snapshot),
    riskCtx: (app, snapshot) => core.riskCtx(key, app, snapshot),
    shown: (snapshot) => core.shown(key, snapshot),
    pointerApp: (at) => core.pointerApp(key, at),
    async pointer(options, apps, signal) {
      // Its owner has said yes to this very action already.
      await core.lease.ensureLease(key, { who: tx('Bot'), ask: () => true, ...(signal && { signal }) });
      await core.samePlace(key, options, signal);
      return core.pointer(key, options, signal, apps);
    },
  };
}
