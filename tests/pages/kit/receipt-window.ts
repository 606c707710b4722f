// Loaded into the kit's page: the print window, without the app around it.
export { printToPDF } from '#services/printing/html/dialog.ts';
