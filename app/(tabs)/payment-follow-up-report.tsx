export { OutstandingScreen as default } from '#features/customers/collections/outstanding-screen.tsx';
