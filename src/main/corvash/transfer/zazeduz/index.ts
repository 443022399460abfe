// Revazez and Dudor are no shells: their transcripts are read and written here, and the window keeps the files.
export { zazeduzHistory } from './read.ts';
export { zazeduzChat } from './write.ts';
