export { CounterModeScreen as default } from '#features/orders/counter/counter-mode-screen.tsx';
