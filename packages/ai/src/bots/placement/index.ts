export { type BotPack, closedLines, createPack, linesToAdd, type PackedChat, readLines, readPack } from './pack.ts';
export { openParcel, parcelCode, sealParcel } from './parcel.ts';
