export { describeRecorded } from './describe.ts';
export { holdsVoice, readAbout, versionOfVoice } from './folder.ts';
export { readLicense } from './license.ts';
export { unlikeness } from './likeness.ts';
export { closeVoicebank, openVoicebank, type Voicebank } from './voicebank.ts';
