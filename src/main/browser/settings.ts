import { loadConfig, saveConfig } from '../config/index.ts';

/** The key `browser` of the settings file. The first two are on unless false. */
export interface BrowserCfg {
  adblock?: boolean;
  keepSessions?: boolean;
  legacyTranslateRemoved?: boolean;
}

export const browserCfg = (): BrowserCfg => Object(loadConfig().browser);

export const changeBrowserCfg = (change: BrowserCfg): void =>
  saveConfig({ ...loadConfig(), browser: { ...browserCfg(), ...change } });
