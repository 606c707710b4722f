export { OrdersScreen as default } from '#features/orders/desk/orders-screen.tsx';
