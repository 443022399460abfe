export { createBotStore, hostSettingsOf, machineName } from './bot-store.ts';
export { createDefinitions } from './definitions.ts';
export { readJson, readText, updateJson } from './files.ts';
export { meetLibrary, vaultRef } from './vault-refs.ts';
