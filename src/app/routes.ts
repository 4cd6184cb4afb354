import type { RouteRecordRaw } from 'vue-router'
import HomePage from '@/screens/home/HomePage.vue'
import PrimaryScreening from '@/screens/primary/capture/PrimaryScreening.vue'

const named = (path: string, name: string, shown: Partial<RouteRecordRaw>) =>
  ({ path, name, ...shown }) as RouteRecordRaw

const redirects: Readonly<Record<string, string>> = {
  '/': '/home',
  '/dashboard': '/home',
  '/primary-screening/dashboard': '/screening-dashboard',
  '/alerts/history': '/alerts',
  '/aggregated-data/new': '/aggregated-data',
  '/aggregated': '/aggregated-data',
  '/sync/queue': '/sync',
  '/sync/history': '/sync',
  '/sync/failed': '/sync',
  '/admin/system': '/settings',
  '/:anything(.*)*': '/home',
}

export const ROUTES: readonly RouteRecordRaw[] = [
  named('/home', 'Home', { component: HomePage }),
  named('/welcome', 'Welcome', { component: () => import('@/screens/welcome/WelcomeGuide.vue') }),
  named('/DiseaseInteligence', 'DiseaseInteligence', {
    component: () => import('@/screens/diseases/DiseaseInteligence.vue'),
  }),
  named('/PrimaryScreening', 'PrimaryScreening', { component: PrimaryScreening }),
  named('/screening-dashboard', 'ScreeningDashboard', {
    component: () => import('@/screens/reports/dashboard/PrimaryScreeningDashboard.vue'),
  }),
  named('/primary-screening/records', 'PrimaryScreeningRecords', {
    component: () => import('@/screens/primary/register/PrimaryScreeningRecords.vue'),
  }),
  named('/primary-screening/report', 'PrimaryScreeningReport', {
    component: () => import('@/screens/reports/primary/PrimaryScreeningReport.vue'),
  }),
  named('/secondary-screening/report', 'SecondaryScreeningReport', {
    component: () => import('@/screens/reports/secondary/SecondaryScreeningReport.vue'),
  }),
  named('/NotificationsCenter', 'NotificationsCenter', {
    component: () => import('@/screens/referrals/queue/NotificationsCenter.vue'),
  }),
  named('/secondary-screening/records', 'SecondaryRecords', {
    component: () => import('@/screens/secondary/register/SecondaryRecords.vue'),
  }),
  named('/contact-tracing/:secondaryUuid?', 'ContactTracingCapture', {
    component: () => import('@/screens/referrals/contacts/ContactTracingCapture.vue'),
  }),
  named('/secondary-screening/:notificationId', 'SecondaryScreening', {
    component: () => import('@/screens/secondary/form/SecondaryScreening.vue'),
    props: true,
  }),
  named('/alerts/matrix', 'AlertMatrix', {
    component: () => import('@/screens/alerts/matrix/AlertMatrix.vue'),
  }),
  named('/alerts', 'ActiveAlerts', {
    component: () => import('@/screens/alerts/list/ActiveAlerts.vue'),
  }),
  named('/alerts/:id(\\d+)/war-room', 'AlertWarRoom', {
    component: () => import('@/screens/alerts/warRoom/AlertWarRoom.vue'),
    // Kept for the page: another screen's address has no such number.
    props: ({ params, query }) => ({ id: Number(params.id) || 0, uuid: query.alert }),
  }),
  named('/my-cases', 'MyCases', { component: () => import('@/screens/alerts/cases/MyCases.vue') }),
  named('/admin/aggregated-templates', 'AggregatedTemplateAdmin', {
    component: () => import('@/screens/aggregated/admin/AggregatedTemplateAdmin.vue'),
  }),
  named('/admin/aggregated-wizard', 'AggregatedWizard', {
    component: () => import('@/screens/aggregated/wizard/AggregatedWizard.vue'),
  }),
  named('/admin/poe-contacts', 'PoeContactsAdmin', {
    component: () => import('@/screens/alerts/contacts/PoeContactsAdmin.vue'),
  }),
  named('/aggregated-data', 'AggregatedHub', {
    component: () => import('@/screens/aggregated/hub/AggregatedHub.vue'),
  }),
  named('/aggregated-data/history', 'AggregatedHistory', {
    component: () => import('@/screens/aggregated/history/AggregatedHistory.vue'),
  }),
  named('/aggregated-data/new/:templateId', 'AggregatedDataNew', {
    component: () => import('@/screens/aggregated/form/AggregatedData.vue'),
    props: true,
  }),
  named('/sync', 'SyncManagement', { component: () => import('@/screens/sync/SyncManagement.vue') }),
  named('/POEs', 'POEs', { component: () => import('@/screens/admin/places/PointsOfEntry.vue') }),
  named('/Users', 'Users', { component: () => import('@/screens/admin/users/UsersList.vue') }),
  named('/profile', 'MyProfile', { component: () => import('@/screens/admin/profile/MyProfile.vue') }),
  named('/settings', 'AppSettings', { component: () => import('@/screens/settings/AppSettings.vue') }),
  named('/settings/tavrin-models', 'TavrinModels', {
    component: () => import('@/screens/settings/models/ModelManagerView.vue'),
  }),
  named('/settings/diagnostics', 'PluginDiagnostics', {
    component: () => import('@/screens/settings/diagnostics/PluginDiagnostics.vue'),
  }),
  named('/directory', 'Directory', {
    component: () => import('@/screens/admin/directory/Directory.vue'),
  }),
  named('/capabilities-help', 'CapabilitiesHelp', {
    component: () => import('@/screens/settings/capabilities/CapabilitiesHelp.vue'),
  }),
  named('/self-screening', 'SelfScreeningList', {
    component: () => import('@/screens/self-screening/list/SelfScreeningList.vue'),
  }),
  named('/self-screening/scan', 'SelfScreenScan', {
    component: () => import('@/screens/self-screening/scan/SelfScreenScan.vue'),
  }),
  ...Object.entries(redirects).map(([path, redirect]) => ({ path, redirect })),
]
