export { createBotStore, hostSettingsOf, machineName, vaultRef } from './bot-store.ts';
export { createDefinitions } from './definitions.ts';
export { readJson, readText, updateJson } from './files.ts';
