import '@lumivane/ui';
