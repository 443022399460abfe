export { type BankFolder, looksLikeBank, readBankFolder, versionOfBank } from './folder.ts';
export { openVoicebank, type Voicebank } from './voicebank.ts';
