export { CounterChitScreen as default } from '#features/orders/trials/counter-chit-screen.tsx';
