import { join } from 'node:path'
import { type PublicSettings, publicSettings } from '../public.ts'

/**
 * Every setting of the server, read from the environment. What stands under `public` is sent to every browser; the
 * rest never leaves the server.
 */
const env = process.env
const yes = (value: string | undefined) => value === '1' || value === 'true'

/** Groups by address; nothing where the setting isn't there at all. */
const staffOf = (written: string | undefined) =>
  written === undefined
    ? undefined
    : new Map(
        written
          .split(/\s+/)
          .filter(Boolean)
          .map((entry): [string, string[]] => {
            const [address = '', groups = ''] = entry.split('=')
            return [address.toLowerCase(), groups.split(',').filter(Boolean)]
          }),
      )

export const settings = {
  /** Where the server listens. */
  port: Number(env.PORT || 3000),
  host: env.HOST || '0.0.0.0',
  /** All stored data: documents, files, the key of the secrets. */
  dataDir: env.DATA_DIR || join(process.cwd(), 'data'),
  /** How much the files of one farm may take together; those of a new one may take less. */
  farmFilesMegabytes: Number(env.FARM_FILES_MB || 20_000),
  /**
   * How much the records of one farm may grow by in a month. All land of the largest farms takes 40, and a season of work 20.
   * What devices measure, and what the server does by itself, isn't counted.
   */
  farmRecordsMegabytes: Number(env.FARM_RECORDS_MB || 80),
  /**
   * How much a farm may have of one kind of records that is often read all together, as machines and people are: ten times
   * what the largest farms have.
   */
  farmKindMegabytes: Number(env.FARM_KIND_MB || 5),
  /** How much of the disk stays free: nobody may add anything any more when there is less, and the database goes on. */
  freeDiskMegabytes: Number(env.FREE_DISK_MB || 200),
  /** The address people reach the server by, as it stands in mails. */
  rootUrl: (env.ROOT_URL || `http://localhost:${env.PORT || 3000}`).replace(/\/$/, ''),
  /** A reverse proxy stands in front, so the visitor's address is the forwarded one. */
  behindProxy: yes(env.BEHIND_PROXY),
  /** "production", "staging" or "development": what some records and notices say of themselves. */
  environment: env.ENVIRONMENT || 'development',
  /** Fills a farm to look at on the first start; "0" leaves the data folder empty. */
  sampleFarm: env.SAMPLE_FARM !== '0',
  /** "large" fills a farm for trials of speed: 600 fields, and ten seasons of all that is done on them. */
  sampleSize: env.SAMPLE_FARM === 'large' ? 'large' : 'village',
  /**
   * Outside services answer the sample farm from samples, and everybody else for real. "sample" gives samples to all, as a
   * trial without a network wants it, "real" to nobody.
   */
  registers: (['sample', 'real'] as const).find(value => value === env.REGISTERS),
  /** Without an SMTP address mails go to the outbox folder in the data directory. */
  smtpUrl: env.SMTP_URL || '',
  mailFrom: env.MAIL_FROM || 'Orvana <orvana@localhost>',
  /**
   * The gateway that carries text messages to phones; without an address none are sent. `header` holds its secret:
   * "Authorization: Bearer …". In `body`, which is JSON or a form, {phone}, {text} and {id} are filled in; the id stays the
   * same when a message is tried again.
   */
  sms: {
    url: env.SMS_URL || '',
    header: env.SMS_HEADER || '',
    body: env.SMS_BODY || '{"id":"{id}","to":"{phone}","text":"{text}"}',
    /** Messages that one farm may send in a day; fewer once the others have sent many. */
    mostInDay: Number(env.SMS_MOST_IN_DAY || 50),
    /** Those that all farms together may send: whatever somebody thinks of, it costs no more than these. */
    mostOfAllInDay: Number(env.SMS_MOST_OF_ALL_IN_DAY || 2000),
    /** Calling codes of the countries that messages go to; elsewhere a number may cost whatever its owner likes. */
    countries: (env.SMS_COUNTRIES || '420 421').split(/\D+/),
  },
  /** The public business register. */
  aresUrl: env.ARES_URL || 'https://ares.gov.cz/ekonomicke-subjekty-v-be/rest',
  /** The cadastral office's list of all cadastral areas. */
  cadastreListUrl: env.CADASTRE_LIST_URL || 'https://services.cuzk.gov.cz/sestavy/cis/SC_SEZNAMKUKRA_DOTAZ.zip',
  /** The land register's public part: the folder of its weekly files, and its map service. */
  lpisExportUrl: env.LPIS_EXPORT_URL || 'https://mze.gov.cz/public/app/eagriapp/lpisdata',
  lpisMapUrl: env.LPIS_MAP_URL || 'https://mze.gov.cz/public/app/wms/plpis_wfs.fcgi',
  /**
   * The cadastre: its paid service, up to the version that stands at the end of its address, and the open map service that
   * parcels come from.
   */
  cadastre: {
    url: env.CADASTRE_URL || 'https://katastr.cuzk.gov.cz/ws/wsdp/3.1',
    mapUrl: env.CADASTRE_MAP_URL || 'https://ags.cuzk.gov.cz/arcgis/rest/services/RUIAN/MapServer',
  },
  /** The weather over the fields, now and in the next days; it needs a key. */
  weather: { url: env.WEATHER_URL || 'https://api.openweathermap.org', key: env.WEATHER_KEY || '' },
  /**
   * The weather that was, which completes the hours that a station has missed: an archive that speaks as Open-Meteo does.
   * Without an address they stay missing. Open-Meteo's own free address is not for business.
   */
  pastWeather: { url: env.PAST_WEATHER_URL || '', key: env.PAST_WEATHER_KEY || '' },
  /** Pictures from satellites; each farm enters an account of its own. */
  satellite: {
    url: env.SATELLITE_URL || 'https://sh.dataspace.copernicus.eu',
    loginUrl:
      env.SATELLITE_LOGIN_URL ||
      'https://identity.dataspace.copernicus.eu/auth/realms/CDSE/protocol/openid-connect/token',
  },
  /** Host of the agriculture ministry's services: the farmers' portal and the registers of crops and products. */
  eagriHost: env.EAGRI_HOST || 'epomze.gov.cz',
  /** The outside service that keeps machines' older positions; without an address only what is stored here is shown. */
  archive: { apiUrl: env.ARCHIVE_API_URL || '', key: env.ARCHIVE_API_KEY || '' },
  /** Where reports of errors go. */
  developersEmail: env.DEVELOPERS_EMAIL || env.SUPPORT_EMAIL || 'podpora@orvana.example',
  /** User ids of those who repair devices. */
  serviceStaff: (env.SERVICE_STAFF ?? '').split(/[\s,]+/).filter(Boolean),
  /**
   * The service's own people with their groups, as "eva@sluzba.cz=sales jan@sluzba.cz=admins,devs". Each has to have proved
   * his address by setting a password through a mail. Without the setting, stored groups stay as they are.
   */
  staff: staffOf(env.STAFF),
  /** Reloads the page while somebody works on it. */
  dev: yes(env.ORVANA_DEV),

  public: {
    instance: env.INSTANCE || 'app',
    environment: env.ENVIRONMENT || 'development',
    contactNumber: env.CONTACT_NUMBER || '',
    supportEmail: env.SUPPORT_EMAIL || 'podpora@orvana.example',
    supportUrl: env.SUPPORT_URL || '',
    webinarsUrl: env.WEBINARS_URL || '',
    phoneAppUrl: env.PHONE_APP_URL || '',
    fieldVideos: {
      fieldSplit: env.VIDEO_FIELD_SPLIT || '',
      fieldEdit: env.VIDEO_FIELD_EDIT || '',
      fieldEdit2: env.VIDEO_FIELD_EDIT_2 || '',
    },
    naviPackage: env.NAVI_PACKAGE || '',
    newerBrowserUrl: env.NEWER_BROWSER_URL || 'https://browser-update.org/cs/update.html',
    termsUrl: env.TERMS_URL || '',
    cadastrePricesUrl: env.CADASTRE_PRICES_URL || '',
    privacyUrl: env.PRIVACY_URL || '',
    adminUrl: env.ADMIN_URL || '',
    thumbsUrl: env.THUMBS_URL || '/nahledy/',
    mapSearchUrl: env.MAP_SEARCH_URL || 'https://www.google.com/maps/search/',
    gpsOfferUrl: env.GPS_OFFER_URL || '',
    helpDesk: {
      chatId: env.CHAT_WORKSPACE_ID || '',
      welcomeTour: Number(env.CHAT_WELCOME_TOUR || 0),
      newsId: env.NEWS_PRODUCT_ID || '',
    },
    scripts: {
      tracker: env.TRACKER_SCRIPT || '',
      analytics: env.ANALYTICS_SCRIPT || '',
      errorMonitor: env.ERROR_MONITOR_SCRIPT || '',
    },
    pushEnabled: yes(env.PUSH_ENABLED),
    googleMapsKey: env.GOOGLE_MAPS_KEY || '',
    sentinelInstance: env.SENTINEL_INSTANCE || '',
    tracker: {
      onlineTimeout: Number(env.TRACKER_ONLINE_TIMEOUT || 5 * 60_000),
      checkTimeout: Number(env.TRACKER_CHECK_TIMEOUT || 15_000),
    },
    ui: { showFixedButtonItemsMaxCount: 3, areaStoreDigits: 4 },
  } satisfies PublicSettings,
}

Object.assign(publicSettings, settings.public)
