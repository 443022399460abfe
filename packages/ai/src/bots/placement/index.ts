export { type BotPack, createPack, linesToAdd, type PackedChat, readLines, readPack } from './pack.ts';
export { openParcel, parcelCode, sealParcel } from './parcel.ts';
