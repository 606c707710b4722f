export { ChequesRoute as default } from '#features/customers/collections/cheques-screen.tsx';
