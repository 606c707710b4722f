export { AddPrinterScreen as default } from '#features/printing/legacy/add-printer-screen.tsx';
