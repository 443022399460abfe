/* Conversations beside a song: the music engine's tools, and what agents are told of them. */
export { forgetMusicIntro, hubMusicTools, musicIntro, musicLine, sessionMusicTools } from './conversation.ts';
export { forgetMusicHarness, musicSlimOn, musicSteering, stageTools } from './harness.ts';
export { ctxCapOf, forgetMusicTurn, musicOf, newMusicTurn } from './project.ts';
