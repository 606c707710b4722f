export { ServeScreen as default } from '#features/orders/serve/serve-screen.tsx';
