// What the application and the `lumivane` command agree on. It loads nothing of the application.
export * from './messages.ts';
export * from './places.ts';
