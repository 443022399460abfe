export { becomeReady, onApp, tellApp } from './events.ts';
export { getFolder, setFolder } from './folders.ts';
export { getAppName, isPackaged, setAppName, systemLocales } from './identity.ts';
export { releaseInstanceLock, takeInstanceLock } from './lock.ts';
export { entryCommand, entryValue, loginItem, setLoginItem } from './login-item.ts';
export { saveOver, savePrivately } from './private-file.ts';
export { endWith, exitNow, finish, isQuitting, quit, relaunch } from './quit.ts';
export { hearSessionEnd } from './session-end.ts';
export { startCommand, windowsLine } from './start-command.ts';
