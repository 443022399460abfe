export { mentionedMembers } from './mentions.ts';
