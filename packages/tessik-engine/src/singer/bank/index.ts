export { creditOf, describeVoice, type VoiceDescription } from './describe.ts';
export { holdsVoice, versionOfVoice } from './folder.ts';
export { closeVoicebank, openVoicebank } from './voicebank.ts';
