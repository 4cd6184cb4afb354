import type { Permission } from './permissions'

/** The permission that a screen's route asks for. A route that is not named here asks for none. */
const ROUTE_PERMISSIONS: Readonly<Record<string, Permission>> = Object.freeze({
  Home: 'dashboard',
  Welcome: 'dashboard',
  DiseaseInteligence: 'admin.diseases',
  PrimaryScreening: 'screening.capture',
  ScreeningDashboard: 'screening.intelligence',
  PrimaryScreeningRecords: 'screening.records',
  NotificationsCenter: 'secondary.queue',
  SecondaryRecords: 'secondary.records',
  SecondaryScreening: 'secondary.records',
  AlertMatrix: 'alerts.matrix',
  ActiveAlerts: 'alerts.active',
  AlertWarRoom: 'alerts.warroom',
  MyCases: 'alerts.mycases',
  AggregatedTemplateAdmin: 'admin.aggregated.templates',
  AggregatedWizard: 'admin.aggregated.wizard',
  PoeContactsAdmin: 'admin.poe-contacts',
  AggregatedHub: 'aggregated.reports',
  AggregatedHistory: 'aggregated.history',
  AggregatedDataNew: 'aggregated.reports',
  SyncManagement: 'sync',
  POEs: 'admin.poes',
  Users: 'admin.users',
  MyProfile: 'profile',
  AppSettings: 'settings',
  TavrinModels: 'settings',
  PluginDiagnostics: 'settings',
  Directory: 'directory',
  CapabilitiesHelp: 'capabilities-help',
  SelfScreeningList: 'self.screening.view',
  SelfScreenScan: 'self.screening.view',
  AlertIntelligence: 'alerts.intelligence',
  AlertHistory: 'alerts.history',
})

/** The only screens that a `SCREENER` may open. */
export const SCREENER_ROUTES: ReadonlySet<string> = new Set([
  'Home',
  'Welcome',
  'PrimaryScreening',
  'ScreeningDashboard',
  'PrimaryScreeningRecords',
  'PrimaryScreeningReport',
  'SecondaryScreeningReport',
  'NotificationsCenter',
  'SecondaryRecords',
  'SecondaryScreening',
  'AlertMatrix',
  'ActiveAlerts',
  'SyncManagement',
  'MyProfile',
  'AppSettings',
  'TavrinModels',
  'PluginDiagnostics',
  'Directory',
  'CapabilitiesHelp',
  'SelfScreeningList',
  'SelfScreenScan',
])

export const routePermission = (routeName: unknown): Permission | null =>
  typeof routeName === 'string' && Object.hasOwn(ROUTE_PERMISSIONS, routeName)
    ? ROUTE_PERMISSIONS[routeName]!
    : null
