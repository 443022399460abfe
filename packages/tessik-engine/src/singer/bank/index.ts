export { creditOf, describeVoice, type VoiceDescription } from './describe.ts';
export { holdsVoice, versionOfVoice } from './folder.ts';
export { openVoicebank } from './voicebank.ts';
