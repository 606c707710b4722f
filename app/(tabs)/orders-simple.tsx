export { OrdersSimpleScreen as default } from '#features/orders/trials/orders-simple-screen.tsx';
