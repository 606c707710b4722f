export { ReceiveScreen as default } from '#features/bayloft/receive/receive-screen.tsx';
