export { type Application, type ApplicationOptions, freePort, startApplication } from './application.ts';
export { askEngine, askForPort } from './engine-port.ts';
export { newSong, showMusic, startMusic } from './music.ts';
export { dropFiles, openPage, type PageOptions, plainBrowser } from './pages.ts';
export { needPeer } from './peers.ts';
export { launch, type Program } from './program.ts';
export { createSandbox, type Files, type Sandbox } from './sandbox.ts';
export { closeAll } from './scope.ts';
export { needCodexSandbox, needShells, realShells } from './shells.ts';
