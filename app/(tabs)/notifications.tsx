export { NotificationsScreen as default } from '#features/messaging/notifications-screen.tsx';
