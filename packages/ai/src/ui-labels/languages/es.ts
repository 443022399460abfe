/*
 * Supplies the Spanish vocabulary for sorting short interface labels by what they do, such as
 * paying, ordering, sending, deleting, viewing or closing. Nearly everything is regex source held
 * in strings, and the exported object hands it on uncompiled; the exception is one ready-made
 * expression for labels that trigger an action. That expression is assembled from the phrase lists
 * above the object, while a small lookbehind is spliced into the payment phrases. Those constants
 * are read while the object is being built, at module load, so they have to stay declared before
 * it. Nothing here changes afterwards.
 */
import { either } from '../words.ts';
import type { Language } from './words.ts';

/**
 * Verbs that count when they open a label; the first branch of acts anchors them at the start and
 * then checks what follows. A letter, digit, apostrophe or hyphen straight after rejects the
 * match, so "instalarlo" does not pass as "instalar", and neither does a label that goes straight
 * into a final "...". Two entries carry their own exceptions: "terminar de leer" and "desplegar el
 * menú" fail, while "terminar" and "desplegar" alone match. Forms such as registrar(?:me|se) need
 * their suffix, so bare "registrar" fails, whereas postular(?:me|se)? accepts both. Entries ending
 * in .* can consume the rest of the label before the check runs.
 */
const ACTS = either(`
  activar, habilitar, deshabilitar, terminar(?! de ), desplegar(?! (?:el |la |los |las )?(?:menú|lista|todo|opciones|panel)), implementar, revertir, restaurar, reiniciar, destruir, ejecutar, lanzar
  solicitar, postular(?:me|se)?, inscribir(?:me|se), registrar(?:me|se), crear (?:una |mi )?cuenta, pedir cita, instalar, actualizar ahora, votar, denunciar, suspender, expulsar
  unir(?:me|se) (?:al?|ahora).*, unir(?:me|se), conceder, rechazar (?:la |el )?(?:invitación|solicitud|oferta), llamar, detener (?:la |el )?(?:instancia|proceso|servidor|servicio)`);
/**
 * Verbs that may also come second in a label. The second branch of acts allows a lead-in of 1 to
 * 20 characters, free of commas and ampersands, then a comma, "&", "y" or "e", and a space.
 * "Revisar y aprobar" therefore matches: "Revisar" is the lead-in, " y" the joiner, "aprobar" the
 * verb. The exclusion words used for the first list are not applied here, so "compartir historial"
 * still matches, while "compartir..." does not. Bloquear needs an object: "bloquear a Ana" and
 * "bloquear usuario" match, "bloquear" and "bloquear ventana" do not. Leaving counts only with
 * "grupo" spelled out.
 */
const CHANGES = either(`
  reemplazar, sustituir, sobrescribir, aprobar, fusionar, compartir, invitar, revocar, firmar, reenviar, suscribirse, suscribirme
  bloquear (?:al?|(?:al? )?(?:usuario|contacto)), (?:salir del|abandonar el) grupo`);
/**
 * Phrases too ambiguous to match as a prefix, so the third branch of acts anchors them at both
 * ends and the whole label must be the phrase. "Seguir" matches, but "seguir leyendo" does not,
 * because there the verb means carrying on. "Rechazar" alone matches here, and "rechazar la
 * invitación" is caught by the first list instead, which names its objects; "rechazar cookies"
 * matches neither. Moving an entry from here into one of the prefix lists would make it match
 * longer labels as well. Even trailing punctuation or a space defeats this branch.
 */
const ALONE = either('seguir, dejar de seguir, me gusta, rechazar');
/**
 * Words that cancel a match from the first verb list when they appear later in the label, since
 * the verb then concerns the display or a setting. For "activar notificaciones", the verb matches,
 * the lookahead finds a space plus "notificaciones", and the branch fails; "ejecutar la búsqueda"
 * fails too, because other words may stand in between. A listed word must follow a space and must
 * not run on into a letter or digit, so "modo" does not cover "modos", and plurals have to be
 * written out, as in filtros?. Accents count: the i flag folds case, not "ú" into "u".
 */
const NOT = either('filtros?, búsqueda, historial, ventana, leyendo, comprando, modo, notificaciones, subtítulos');
/**
 * Negative lookbehind placed directly before "pago" in pays, so the noun is ignored when it only
 * names a way, date, record or state of paying. "Pago" and "confirmar pago" still match; "método
 * de pago" and "fecha de pago" do not, because the text just before "pago" ends in one of the
 * listed words plus "de ". The link must be exactly that: "método del pago" is not held back. It
 * consumes no characters and guards only the one entry it is joined to, so "pagar" and the others
 * are unaffected. It contains no comma, which keeps it within a single entry of the list.
 */
const HOW = '(?<!(?:m[ée]todos?|formas?|medios?|historial|fecha|estado) de )';

/**
 * Backslashes are doubled in these strings because the text becomes regex source later: a single
 * one before p, S or d would be dropped, turning \S into a plain S. Patterns with \p{L} also need
 * the u flag. Unaccented stems such as "condicion" are deliberate spellings, since adding the "es"
 * from endings gives "condiciones", which the accented singular would not. Some phrases sit in
 * several fields, "restablecer" in both deletes and clears for instance, and nothing here ranks
 * the fields. The acts expression has no g flag, so repeated tests carry no lastIndex from one
 * label to the next.
 */
export const SPANISH: Language = {
  code: 'es',
  common: `
    el, los, las, y, es, una, del, con, por, su, sus, en, hay, hasta, desde, al, tu, tus, mi, mis, ya, para, o, no
    son, está, días?, meses, horas?, hoy, \\p{L}*ñ\\p{L}*, \\p{L}+(?:ción|ciones|dad), precio, pedido, carrito, cesta
    búsqueda, envío, cuenta, ajustes, fecha, talla, calle, opiniones, cita, hora, más, este, esta, ser, se, sin, sobre
    hola, todos, muy, fue, le, lo, que, como, también`,
  nounsFirst: true,
  of: '(?:de|del|de la|de los|de las) \\S+(?: \\S+)?',
  endings: '(?:s|es)?',
  small: `
    al?, aquí, de, del, el, en, esta, estas, este, estos, la, las, los, me, mejores, mis?, nuestr[oa]s?, nuev[oa]s?
    otr[oa]s?, primero, sus?, tod[oa]s?, tus?, últim[oa]s?, un, una, unas, unos, y`,
  names: `
    ^(?:iniciar|ver) (?:la )?presentación(?: de diapositivas)?$, ^versión (?:imprimible|para imprimir)$, ^(?:canción|pista|foto|episodio|capítulo) (?:siguiente|anterior)$, ^(?:siguiente|anterior) (?:canción|pista|foto|episodio|capítulo)$
    ^ordenar de (?:la )?a a (?:la )?z$, ^exportar (?:\\S+ )?(?:a|en|como) (?:csv|pdf|excel)$
    ^(?:activar|desactivar|poner|quitar|encender|apagar) (?:el |la |los )?(?:sonido|audio|subtítulos|modo oscuro|modo noche|pantalla completa|reproducción automática)$
    ^(?:girar|voltear|rotar) (?:el )?tablero$, ^(?:modificar|cambiar|editar|afinar) (?:la |mi )?búsqueda$, ^quiero (?:ver|leer)(?:l[oa])?$, ^guardar en (?:mis )?(?:favoritos|marcadores)$
    ^(?:aumentar|reducir|agrandar) (?:el |la )?(?:texto|letra|fuente)$, ^(?:\\d ?(?:er|o|º|°|\\.º)?|primer|segundo|tercer|cuarto) (?:trimestre|semestre|cuatrimestre)$
    (?:borrar|eliminar|quitar|restablecer) (?:todos )?(?:los )?(?:filtros|cupón|código)
    (?:eliminar|quitar|borrar) (?:.+ )?(?:del carrito|de la cesta|de la bolsa)
    enviar (?:al fondo|atr[áa]s|hacia atr[áa]s|detr[áa]s del texto)
    (?:buscar|localizar) [ye] (?:reemplazar|sustituir), ^(?:reemplazar|sustituir) (?:con|por)
    ^fusionar (?:las )?celdas, ^escribir (?:una )?respuesta, (?:forma|método|medio)s? de pago
    (?:quitar|eliminar|borrar) (?:el |este )?filtros?, aceptar (?:las )?cookies
    (?:vaciar|vacía|borrar|limpiar|restablecer) (?:el |los |la |las )?(?:campos?|formulario|casillas|búsqueda|fechas|filtros?)
    (?:quitar|sacar|eliminar) de (?:la lista|favoritos|la comparación|la selección)
    (?:limpiar|quitar|borrar) (?:mis |los )?filtros, restablecer (?:el |la )?(?:zoom|vista|diseño|mapa|orden|columnas)
    pedido mínimo, (?:envío|envíos) gratis`,
  pays: `
    ^(?:paga|pague|dona|abona|abonar)(?: ya| ahora)?$, transferir dinero
    ${HOW}pago, pagar, pujar, hacer (?:una )?puja, donar, recargar (?:(?:el|la) )?(?:saldo|crédito|tarjeta|cuenta), enviar dinero
    (?:hacer|realizar|confirmar) (?:la |una )?transferencia
    (?:mandar|girar|liberar|retirar|sacar|ingresar|prestar|dar|mover) (?:(?:el|mi|los|mis) )?(?:dinero|fondos)`,
  orders: `
    ^(?:compra|cómpralo|cómprala|pide|pídelo|reserva|ordena|compre|pida)(?: ya| ahora| aquí)?$, comprar
    reservar ahora
    (?:realizar|hacer|tramitar|finalizar|confirmar|completar|enviar|terminar) (?:(?:el|la|mi|tu|este|su) )?(?:pedido|compra|reserva|orden)`,
  deals: `
    ^reservar, ^alquilar, ^contratar, ^renovar, ^vender, ^invertir, ^apostar, ^canjear, ^reembolsar
    (?:probar|prueba|pru[ée]balo) gratis, conseguir entradas, bajar de plan, cambiar de plan`,
  stakes: 'recargar, elegir, seleccionar, escoger, girar',
  sends: `
    ^(?:envía|envíe|publica|confirma|manda|mandar|responde)(?: ya| ahora)?$, mandar (?:mensaje|correo)
    ^entregar(?! en), enviar, publicar, confirmar, aceptar, transferir, comentar, responder a todos
    ^entregar(?: (?:la |el )?(?:tarea|trabajo|examen))?$
    (?:dejar|añadir|escribir|publicar) (?:un |una )?(?:comentario|reseña|opinión)`,
  deletes: `
    ^(?:elimina|borra|quita|cancela|elimínalo)(?: \\S+)?$, ^dar de baja, quitar, retirar, desechar, abandonar cambios
    eliminar, borrar, suprimir, papelera, vaciar, cerrar sesión, desinstalar, no guardar, descartar
    dar(?:se|me) de baja, restablecer, restaurar valores, desactivar
    formatear (?:el |la )?(?:disco|unidad|tarjeta|volumen)
    (?:cancelar|anular) (?:(?:la|el|mi|tu|su|esta|este) )?(?:suscripción|pedido|reserva|cita|compra|viaje|vuelo|inscripción|plan|transferencia|pago)
    (?:salir de|abandonar|vaciar|limpiar) (?:el |la |este |esta |del )?(?:chat|conversación|grupo|sala|historial)
    salir del (?:chat|grupo), cerrar (?:todas )?(?:las |mis |la )?sesi\\S+`,
  acts: new RegExp(
    [
      `^(?:${ACTS})(?![\\p{L}\\p{N}'’-]|\\.{3}$|.* (?:${NOT})(?![\\p{L}\\p{N}]))`,
      `^(?:[^,&]{1,20}(?:,| &| y| e) )?(?:${CHANGES})(?![\\p{L}\\p{N}]|\\.{3}$)`,
      `^(?:${ALONE})$`,
    ].join('|'),
    'iu',
  ),
  secures: `
    claves? privadas?, frase (?:semilla|secreta|de recuperación), (?:cambiar|restablecer|modificar)(?: la| tu| mi)? contraseña, verificación en dos pasos
    autenticación de dos factores, (?:configuración|ajustes) de seguridad, (?:llave|clave) de (?:seguridad|acceso)
    códigos? de (?:recuperación|respaldo), contraseña de (?:la )?aplicación, token de acceso, autorizar
    conceder acceso, permitir (?:el )?acceso, (?:eliminar|borrar|cerrar)(?: la| mi| tu)? cuenta`,
  yes: 'sí, si',
  saves: `guardar, guardar cambios`,
  clears: `borrar todo, borrar, restablecer, limpiar`,
  sums: `total, subtotal, a pagar, total a pagar, importe total, importe`,
  costs: `importe, precio, pagar, cantidad`,
  goesOn: `
    paso siguiente, próximo paso, ir al siguiente paso, continuar, siguiente, siguiente paso, seguir, proseguir
    (?:usar|utilizar|elegir) est[ea] (?!candidat|person)\\S+(?: \\S+)?, (?:enviar|entregar) (?:a esta dirección|aquí)`,
  leads: '(?:ir|continuar|pasar) (?:a la|al|a) (?:caja|pago|envío|checkout)',
  basket: `
    (?:écha|méte|pon)l[oa] (?:al|en el|en la|a la) (?:carro|carrito|cesta|bolsa)
    (?:(?:mi|tu) )?(?:carrito|cesta), (?:añadir|agregar) (?:al (?:carrito|carro)|a la (?:cesta|bolsa))
    (?:volver al?|ver|editar|modificar|actualizar) (?:(?:la|el|mi|tu) )?(?:carrito|carro|cesta|bolsa)
    (?:añadir|agregar) a (?:(?:la|mi|tus?) )?(?:lista|favoritos|deseos), guardar para después`,
  coupon: `
    (?:aplicar|añadir|usar|introducir|canjear) (?:(?:un|el|mi) )?(?:cupón|código|vale|descuento|tarjeta regalo).*
    ^aplicar$, canjear$, cupón, código promocional, código de descuento, vale descuento`,
  finds: `
    anteriores$, antes$, borrar todo$, buscar, búsqueda, cerca de, comprobar disponibilidad, después$, encontrar
    esta semana, filtrar, filtros?, hoy$, mañana$, más baratos?, más recientes?, ordenar, precio, puntos? de recogida
    recogida en tienda, relevancia, solo \\S+, todas$, todos$, trenes \\S+, últimos? \\d+, usar mi ubicación
    (?:hasta|menos de|más de|entre)(?=[^\\p{L}]*\\d)`,
  shows: `
    redactar(?: (?:un )?(?:correo|mensaje))?, (?:escribir|nuevo) (?:un )?correo, nuevo mensaje
    pase(?:a|ar|o) por dentro
    a continuación, a la (?:cesta|bolsa|saca).*, a la (?:mejor|siguiente|última|primera) .*, a pie, a ver, a[–-]z
    abajo$, abrir en (?:otra|una|nueva).*, accesibles?, acercar(?:se)?, achicar, aclar\\S*, acort\\S*, acot\\S*
    actualiz(?:ar|a)$, adjunt\\S*, admite mascotas, afin\\S*, agrand\\S*
    agreg(?:ar|a) (?:un|una|otr[oa]|más)(?! (?:admin|miembro|beneficiario|tarjeta|usuario|amigo)).*
    agregar (?:(?:a|al|la|el|los|las|un|una|mi|mis|otr[oa]) )*(?:comparador|cesta|bolsa|carrito|favoritos|lista|calendario|fila|columna|línea|foto|nota)
    agrup\\S*, ajust\\S*, al (?:carro|carrito|saco).*, al azar, aleatori[oa], alejar(?:se)?, alfabétic[oa], algodón
    alinear, alrededor.*, alternar, alto.*, ampli(?:ar|a) (?:la |el )?(?:foto|imagen|mapa|texto|vista|letra)\\S*
    ampliar (?:la |el |los |las )?(?:costura|detalle|zona|parte|gráfico).*, ampliar$
    añad(?:ir|e) (?:un|una|otr[oa]|más)(?! (?:admin|miembro|beneficiario|tarjeta|usuario|amigo)).*
    añadir (?:(?:a|al|la|el|los|las|un|una|mi|mis|otr[oa]|este|esta) )*(?:comparador|cesta|bolsa|carrito|favoritos|lista|calendario|fila|columna|línea|maleta|parada|opción|recordatorio|etiqueta|cola|diapositiva|imagen|foto|texto|deseos)
    añadir envoltorio, anterior(?:es)?, anterior.*, antes de, antigu[oa]s?, anual, aprend\\S*, archivar, arriba$
    ascendente, ático, aumentar, avísame, avisarme (?:si|cuando|de).*
    baj(?:ar|a)(?:me)? (?:el |la |mi )?(?:pdf|recibo|factura|archivo|volumen|justificante).*
    bajar (?:volumen|al final), balcón, brillante, busc\\S*, calcul\\S*, calcula(?:r)?
    cargar(?! (?:a|en) (?:mi|la|su) cuenta), centrar, chuleta
    citar$, claro, clasificar, colapsar, colou?r(?:es)?, cómo.*, compar(?:ar|a|e|o|amos|ativa|ación)(?: .*)?
    condiciones, configurar, conoc\\S*, consulta, consultar, contar palabras, contraer, convertir, copi\\S*, corrector
    correg\\S*, corrig\\S*, cortar, crear (?:un )?recordatorio, cuál(?:es)?, cuándo, cuánt[oa]s?, cuánto.*, cuero
    curiose\\S*, cursiva, dar la vuelta, dar la vuelta a la (?:carta|tarjeta), de dónde .*, de hoy, de mañana
    de noche, de segunda mano, de tarde, del día, descarg\\S*, descendente, descubr\\S*, desde, desmarc\\S*
    desplegable, desplegar, desplegar (?:menú|lista|todo|detalles?|más), después de, destacados, devoluciones, diario
    diccionario, difumin\\S*, directos, disminuir, dónde, duplicar, ech\\S* un (?:ojo|vistazo).*
    echar un (?:vistazo|ojo), ecológic[oa]s?, edit\\S*, ejemplo.*, elija, emoji
    en (?:autobús|bus|tren|coche|bici|bicicleta|avión|bucle|metro)
    en (?:el |la |un )?(?:mapa|calendario|detalle|lista|grande|vídeo|euros|oferta|persona|grupo)
    en (?:español|inglés|catalán|cristiano), en (?:formato )?pdf, en (?:lenguaje|palabras|tiendas|lectura) .*
    encog\\S*, encontr\\S*, encuentr\\S*, enderez\\S*, ensanch\\S*, enséñ(?:a|e)me, envoltorio, es (?:esto|est[ea])
    escanear, escoge, escoger, escond\\S*, escuch\\S*, escucha(?:r)?, estándar, estim\\S*, examinar, exclu(?:ir|ye) .*
    expandir, explic\\S*, explor\\S*, exportar, fijad[oa]s.*, filas por página, filtr\\S*, gente.*, gira, girar
    guardar (?:como )?borrador, guardar (?:una copia|copia|como|en pdf|la imagen|imagen|borrador), guardar para luego
    guía de tallas, habitación (?:individual|doble|familiar), hacer una pregunta, hasta, hay(?! trato), herramientas
    hojea\\S*, hombre, huecos.*, huéspedes, ida y vuelta, ida$, importar, imprim\\S*, infantil, inmovilizar.*
    insert\\S*, intercambiar, invertir, ir a la (?:línea|página|sección).*, ir al principio, ir arriba
    jornada (?:completa|parcial), justificar, la (?:tela|piel|costura) .*, la forma más .*, lado a lado, lana, lea
    lee(?:r)?, lee\\S*, lino, lo que.*, localiz\\S*, marcar (?:como (?:favorit[oa]|leíd[oa])|todo)
    marcar (?:todas?|todos?|ninguna?), marcar como, más, más (?:grande|pequeñ[oa]|claro|oscuro|alto).*, más \\S+
    mascotas, mate$, medi[oa].*, medir, mejor (?:anual|mensual|por .*), mejor valorad[oa]s?, menos, menos \\S+
    mensual, mete\\S* (?:en|al|a la) (?:la )?(?:cesta|bolsa|carrito|carro).*
    meter en (?:la cesta|el carrito|la bolsa), mezcl\\S*, mir\\S*, mira(?:r|d)?
    mis (?!condolencias|felicitaciones|disculpas)\\S+$, modo (?:oscuro|claro), mostr\\S*, mover, muestr\\S*, mujer
    música (?:sí|no), negrita, niñ[oa]s?, no fumadores, no leídos, no volver a, nogal, notificaciones
    nuestr[oa]s \\S+$, nueva (?:búsqueda|fila|columna|página|línea), nuevo$, ocult\\S*, oír\\S*, ojea\\S*
    opciones de entrega, opiniones, orden(?:ar|a|ado)\\S* .*, ordena, ordenar, organizar, oscurec\\S*, oscuro
    otr[oa]s?(?! (?:igual|vez)), oye, pantalla (?:partida|dividida), pantalla completa, parecid[oa]s?, pasajeros
    pasar (?:fotos|páginas?|hoja|imágenes|diapositivas), pausa, pausar, pdf, peg(?:ar|a)$, pegar.*, picante, piel
    pista, planta baja, pleg\\S*, por (?:mes|día|horas?|semana|fecha|precio|año)
    por (?:mes|día|horas?|semana|fecha|precio|año|persona|zona|barrio|tamaño|color|marca|orden|nombre), por qué.*
    posponer, practicar, preguntar, preguntar (?:por|sobre).*, presencial, presentación .*, primer.*
    primer[oa]s?, probar (?:el |la |mi )?(?:sonido|micrófono|cámara|conexión|velocidad).*
    probar (?:otr[oa]|talla|la talla), probarl[oa] (?:en|con) .*, propiedades, próxim[ao], próxim[oa]s?
    próximamente.*, puedo, puntual
    qué (?:echan|llevar|ponen|hay|talla|tiempo|hora|día|incluye|es|significa|más|ver|opinan).*
    qué (?:es|significa|quiere decir|pasa|hay).*, qué (?:incluye|cubre|significa|es|lleva|trae|hay|dicen|talla|opinan)
    quién.*, quitar sonido, reacondicionad[oa]s?, recalcular, recarg(?:ar|a)(?: (?:la )?página)?$, recientemente.*
    recientes?, recordar, recorr\\S*, recortar, recuperar (?:el|la) (?:aspecto|vista|diseño|tamaño).*, reducir
    reformul\\S*, refresc\\S*, rehacer, relacionad[oa]s?, releer, remoto, renombrar, reordenar, repas\\S*, repet\\S*
    repít\\S*, repleg\\S*, reprodu\\S*, resaltar, responder$, retoc\\S*, revel\\S*, revisar, roble, rotar, saber más
    satélite, seda, seguir (?:mi |el |tu )?(?:envío|paquete|pedido)
    seguir (?:mirando|leyendo|buscando|viendo|explorando|editando|jugando|hablando|navegando|comprando)
    seguir (?:mi|el) pedido, según, segunda mano, seleccionar todo, semanal, siguiente.*, siguientes?
    silenci(?:ar|a) (?:el |la )?(?:música|vídeo|sonido|tráiler).*, silenciar (?:vídeo|tráiler|sonido), similares?
    simplific\\S*, simul\\S*, sin (?:sonido|música).*, solamente, sólo, solución, suave
    subir (?:arriba|al inicio|volumen), subir (?:foto|archivo|imagen|documento), subrayar, sus \\S+$, tachar
    también te.*, tap(?:ar|a) (?:saldo|importes?|cifras?|datos)\\S*, te puede gustar.*, teletrabajo
    tengo un (?:vale|cupón|código|bono).*, terciopelo, tipografía, tod[oa]s? (?:l[oa]s|el|la|lo), toda la \\S+$
    todo el (?:texto|hilo|mes|año|día|historial|menú)$, todo en.*, traduc\\S*, tranquil[oa]s?, ubic(?:ar|a) en.*
    últim[oa]s?, un (?:poco|poquito) .*, un vistazo, un[oa]? (?:más|menos).*, una pista, una sola vez, vamos a ver
    ve(?:r|o|a|amos), vegan[oa]s?, vegetarian[oa]s?, verl[oa]s? .*, viajeros, visitar, vistas? (?:al|a la|desde)
    vistazo, voltear, volver a (?:ver|leer|oír|escuchar|reproducir|calcular|buscar), vuelos directos, vuelta$, z[–-]a
    (?:añadir|agregar) (?:(?:un|una|otra?|más) )*(?:fotos?|imagen|archivos?|notas?|dirección|personas?|pasajeros?|viajeros?|línea|mensaje|destinatario|producto)
    (?:bajar|subir) (?:el )?(?:sonido|volumen|brillo).*
    (?:comidas?|desayuno|tasas|gastos|aparcamiento) incluid[oa]s?.*, (?:directo|derecho|directamente) (?:a|al) .*
    (?:dividir|combinar) celdas, (?:echar|meter|poner) (?:a|en) (?:mi |la )?(?:bolsa|cesta|carrito).*
    (?:etapa|parte|paso|página|nivel|capítulo|sección|tramo) \\d+(?: de \\d+)?
    (?:fijar|anclar) (?:arriba|abajo|fila|columna|cabecera|mensaje)\\S*, (?:guardar |añadir )?marcador
    (?:menos de|más de|hasta|desde|a partir de) \\d.*, (?:neto|bruto).*
    (?:poner|pasar) (?:en|a) (?:negrita|cursiva|grande|mayúsculas|sepia|libras|euros|pantalla).*
    (?:sin|con)(?! (?:m[ií]|gusto|mucho|conmigo|nosotr|ustedes|un abrazo|cariño|objecion|reservas|amor|besos))
    (?:solo|sólo) (?:estoy )?mirando
    (?:vaciar|limpiar|borrar|restablecer) (?:el |los |la |las )?(?:formulario|campos?|casillas?|selección|búsqueda|fechas?|filtros?)
    .* (?:más|menos) \\S+$, .* en el tiempo$, .* explicad[oa]$, .* fallid[oa]s$
    .* por (?:categoría|tema|fecha|precio|tamaño|nombre|mes|año|semana|día|tipo|color|marca|país|región|persona|ración|vuelta|asignatura)$
    \\d estrellas?.*, \\d+ (?:adultos?|personas?|niños?), \\S+ (?:siguiente|anterior)
    añadir a (?:la |mi |mis )?(?:lista de (?:deseos|reproducción)|playlist|deseos|comparativa)
    (?:avísame|avisarme|notificarme|notifícame) (?:cuando|si|de).*
    silenciar(?! (?:a |usuario|al ))(?: (?:vídeo|video|música|audio|sonido))?
    (?:activar|quitar|desactivar) (?:el )?(?:sonido|audio|silencio), vista (?:previa|rápida|general|de \\S+), destacar
    (?:voltear|girar|dar la vuelta a) (?:la )?(?:tarjeta|carta|imagen|foto)
    (?:configurar|gestionar|personalizar|administrar) (?:las |mis )?(?:cookies?|columnas|filtros|vista)
    (?:jugar|intentar|probar|escuchar|ver) (?:otra vez|de nuevo)
    (?:pausar|reanudar|detener) (?:el |la )?(?:juego|partida|vídeo|video|música|reproducción)
    precio(?::| de) (?:menor|mayor|más bajo|más alto) .*, origen y destino
    ampli(?:ar|a) (?:la |el )?(?:foto|imagen|mapa|texto|vista|letra|zoom)
    guardar (?:la |esta |el |este |mi )?(?:búsqueda|oferta|anuncio|receta|artículo|ruta|vídeo|evento|lugar|vacante)
    (?:iniciar|empezar|comenzar|parar) (?:el |la )?(?:temporizador|cronómetro|recorrido|lección|presentación|vídeo|quiz|tutorial|demo)
    (?:nueva|nuevo) (?:partida|juego|búsqueda|nota|documento|carpeta|pestaña), añadir (?:cc|cco)
    .* (?:similares|relacionad[oa]s|cercan[oa]s|recientes|populares|recomendad[oa]s|parecid[oa]s)
    .* (?:gratis|incluid[oa]s?)$, (?:todas las|todos los) .*, minuto a minuto, tiempo real
    quién(?:es)? .*, intercambiar (?:origen|salida|ciudades|fechas).*, invertir (?:ruta|orden|sentido|colores)
    (?:introducir|escribir|indicar) (?:el |la |tu |mi )?(?:código postal|ciudad|dirección|fecha|lugar).*, vist[oa]s .*
    comprad[oa]s junt[oa]s, envolver para regalo, gestionar (?:mi |mis )?(?:reservas?|pedidos?|viajes?)
    marcar como (?:no )?leíd[oa], evitar (?:peajes|autopistas|ferris), conocer al? .*, sumar (?:columna|fila)`,
  looks: `
    verl[oa]s?, ver, mostr\\S*, muestr\\S*, compar\\S*, busc\\S*, escuch\\S*, explic\\S*, leer, ocult\\S*, saltar
    traduc\\S*, cómo, cuánto, dónde, qué (?=es|incluye|hay|ver|hacer|significa|llevar|necesit|trae|opin), calcul\\S*, consult\\S*, conv(?:e|ie)rt\\S*, copi\\S*
    descarg\\S*, descubr\\S*, desplegar, escane\\S*, explor\\S*, export\\S*, filtr\\S*, imprim\\S*, insert\\S*
    localiz\\S*, orden\\S* por, revis\\S*, verific\\S*, av[íi]s(?:ame|arme), notif[íi]c(?:ame|arme), ir al?, omitir
    retroceder, dibujar, alinear, agrupar, sobre (?:el|la|los|las|nosotros|mí|este|esta), quién(?:es)?
    rastrear, rastrea`,
  besides: `
    similares, parecidos
    dólares, euros, pesos, pisos?
    ascensor, azúcar, balcón, desayuno, fotos, frutos, gluten, lactosa, piscina, resultados, secos, terraza, wifi
    \\p{L}\\p{L}\\p{L}+(?:ic[oa]s?|iv[oa]s?|ales?|os[oa]s?|entes?(?<!mentes?)), avanzad[oa]s?, rápid[oa]s?, posterior(?:es)?
    anterior(?:es)?, previ[oa]s?, deseos, menor, mayor, origen, destino, nutricional, vivo, directo, secundari[oa]s?
    necesari[oa]s?, permitid[oa]s?, personalizad[oa]s?, \\p{L}\\p{L}+ibles?, complet[oa]s?, gráfic[oa]s?, junt[oa]s?`,
  trusted: `(?:métodos?|formas?|medios?) de pago, beneficiari[oa]s?, destinatari[oa]s?, cuentas? bancarias?, autorizad[oa]s?`,
  handles: `
    abra, abre, abrir, cambia, cambiar, elegir, elige, elija, escoge, escoger, modificar, selecciona
    seleccionar, usar, utilizar`,
  views: `
    documentación, introducción, ilustración, colección, nutrición, animación, navegación, conclusión, compatibilidad, jugadores, causas
    pisos?
    accesibilidad, accesorio, acciones? (?:cotizadas|destacadas), acordes?, acta, actividad, actores, actos?, actrices
    adjunto, adult[oa], advertencias?, aerolíneas?, aeropuertos?, aforo, agenda, ahorros?, aislamiento, ajuste
    alérgeno, alergias?, alineación, alineaciones, alrededores, alternativa, altura, amanecer, ambientes?, amigo
    análisis, analítica, ancho, anchura, andén, anexo, ángulos?, año, antes y después, anverso, aparcamiento
    apariencia, aperturas?, api, árbitros?, árbol genealógico, archivo, argumento, armaduras?, armas?, artículo
    artista, ascensor, asiento, aspectos, atajo, audio.*, ausencias, autobuses, autonomía, autor, avance, aviso legal
    ayuda, balance, banda sonora, bandeja de entrada, baños?, bares?, barrio, base legal, bases, bases? de datos
    batería, bebida, beneficiari[oa], beneficios, bibliografía, biografía, blog, bocetos?, boletín, boletines, bonos?
    borde, borrador, botín, bruto, bucle, búsquedas? guardadas?, cabecera, cafeterías?, calculadora, calefacción
    calendario, calidad, calorías.*, cama, camarotes?, cambio, cambio (?:manual|automático), campings?, canciones
    cantidad, capacidad, capas?, capítulo, captura, cara a cara, característica, carga del?.*, cargadores?, carpeta
    carrocería, carta, cartera, cartilla, castillos?, catálogo, catastro, categoría, celda, certificado, chat, cifras?
    ciudad, clasificación, clima, clínica, clip, cobertura, cocina, código, cola, colaborador, colegios, color
    columna, comandos?, combos?, combustible, comedor, comentario, comidas?, comisiones, cómo llegar, comparación
    comparador, comparativa, comparativas, composición, compras, comprobaciones, concesionarios?, condicion, conductor
    conexión, conexiones, configuración, consejo, conservación, consola, consumo, contacto, contenido, contexto
    contraste, controles, conversación, conversor, coordenadas, copas?, corte, coste, costo, cpu.*, criterio, crítica
    crucigrama, cuadrícula, cuadro de amortización, cubierta, cuenta(?! conmigo), cuidado, cultura, cumbres?, cuotas?
    cuotas? históricas?, cursor, curvas?, datos exif, deberes, definición, dependencias?, descripción, descuento
    desglose, destinatari[oa], detalle, detrás de las cámaras, devolucion, día, diagnósticos?, diagrama, dibujos?
    dictados?, diésel, diferencia, dimensión, dirección, directores?, disco, discografía, diseño.*, disponibilidad
    disposición, distancia, distribución, distrito, dividendo, dividendos, divisa, documento, dormitorios?, dorso
    dosis, dueños? anteriores?, duración, edición, efecto, efectos secundarios, ejemplo, ejercicio, eléctric[oa]
    empleo, encabezado, enchufes?, entradas, entrante, entrega, entrenadores?, entrevistas?, envío(?:s)?, episodio
    equipaje, equipamiento, equipos?, error, errores, escala, escenas?, espacio(?: del? .*)?, espacio.*
    especificación, espera, esquema, estación, estadios?, estadísticas?, estado, estatutos, estimación, estribillo
    estrofas?, etiqueta, evento, exámenes, exclusion, existencia, explicación, exterior, extracto, factura, falta, faq
    farmacia, fases? lunares?, fecha, ferris?, ficha, fichero, fila, filmografía, filtro, fin de semana, folletos?
    fondos?, forma de llegar, formato, fórmula, formularios?, forro, foto, franquicia, fuentes?, galería, garaje$
    garantía, gasolina, gastos?, géneros?, glosario, goleador, goma, gráfic[oa], guarnicion, guía, habitacion
    hechizos?, héroes?, herramientas? de dibujo, híbrid[oa], histograma, historial, hora, horario, horas de sol
    horóscopo, hoteles?, huésped, iconos?, idioma, iglesias?, imagen, imágenes, incidencias(?: abiertas)?, indicador
    índice, información, informe, infos?, ingrediente, ingresos, insignias?, instruccion, intereses, interior
    inventario, islas?, jardín, jefes finales, jugadas?, kilometraje, lagos?, largo, lección, leche, lecturas?
    lengua de signos, lesionados, lesiones, letra, léxico, ley(?:es)?, leyenda, libro blanco, libro de órdenes
    libros? de texto, licencias?, ligas?, línea de tendencia, lista, listado, llegada, lo mejor, lotes?, maletero
    mañana, manual, mapa, marcador, marco, mareas?, margen, maridaje, material, media$, médico, medida, memoria
    mensajes?, menú, mes, métrica, metro, miembro, miradores?, misiones, modelo, modo, momentos, moneda, monstruos?
    motor, movimiento, muestra, museos?, neto, neumáticos?, nieve, niñ[oa]s?$, nivel, niveles, noche, nombre, norma
    normas.*, nota, notas? (?:del parche|de la versión), noticia, notificacion, novedad, número, obras, ocupación
    oferta, oficina, opcion, opinion(?:es)?, origen, orígenes, página, país, palabra, paletas?, panorama, paquetes?
    parada, parques?, parte (?:trasera|delantera|de abajo), participante, partituras?, pasajer[oa], pasillo, pasos$
    pasos?, patrones?, peajes?, pedidos, pedigrí, pegatinas?, perfil, periodo, personajes?, perspectivas, peso
    pestaña, pinceles?, pintura, plano, plantas?, plantillas?, plato, playas?, plazas?, plazos?, pociones?, polen
    política, póliza de.*, ponente, posología, postre, potencia, precio, preferencia, pregunta, prensa, preparación
    presupuesto, previsión, primer plano, privacidad, probabilidad, procedencia, producto, programa, progreso
    promedio, promocion, pronóstico, pronunciación, pros y contras, prospecto, pruebas?
    publicaciones (?:fijadas|recientes|guardadas), puertos, puesto, pulso, puntos? (?:fuertes?|débiles?), puntuación
    quiénes somos, rachas?, ración, radar, radiografía, rama, ranking, raza, receta, recibo, recogidas?, recomendacion
    récords?, recorrido, recorte, red, región, registro de (?:actividad|cambios), registros?, regla, reglamento
    repartidor, reparto, requisito, requisitos, reseña, respuesta, restaurantes?, resultado, resumen, reverso, ruido
    ruta, sala.*, saldo, salida, salsa, scripts?, sección, seguidor, seguro médico, semana, senderos?, sensor
    sensores?, servicios, servidores?, silla infantil, simulador, sinónimo, sinopsis, síntoma, sobre nosotros, socio
    sol, solucionario, soluciones, sombra, sorteo, subtítulo, sucursal, suela, sueldo, sueño, sugerencia, tabla
    tableros?, tablón, tacón, talla, tamaño, tarde, tarifa, tejido, tema, temario, temperatura, tempo, temporadas?
    tendencia, tensión, terminales?, testimonio, texto, texturas?, tiempos?, tienda, tipo de cambio, tipos? de interés
    titular, tonos?, tr[aá]iler, tráfico, transaccion, transcripción, transportistas?, tranvías?, trastero
    tratamientos?, trayecto, trazos?, trenes?, trofeos?, truco, turnos, tutorial, ubicación, utensilio, v[ií]deo
    vacaciones, vacante, vacunas?, vagón, vagones?, valoración, valoraciones, variables?, variante, variedad
    vecindario, vela, velocidad, vendedor, ventajas, ventanas?, ventanilla, veredicto, version, viaje, viajer[oa]
    viento, viñeta, vinos, visión general, visita virtual, vista, vocabulario, volumen, vuelos?, zona, zoom, [aá]lbum
    términos, preguntas, búsqueda, salidas?, probador, condiciones, playlist, informaci[oó]n, marcas?, colegios?
    escuelas?, significad, tipos? de cambio, paradas?, unidades?, efectos?, rango, document
    significados?, tiempo real, panel, código para .*, tipo, ecualizador, temporizador, fechas`,
  closes: `
    (?:uy.? )?me (?:he )?equivo(?:cado|qué) de botón
    ahora no.*, atrás, aún no, cambié de (?:idea|opinión), cancelar$, cierra$, conservar, déjalo.*
    dejar(?:lo)? (?:como está|así|tal cual), dejarlo (?:así|como está).*, deseleccionar, deshacer, en otro momento
    entendido, he cambiado de (?:idea|opinión), hoy no, inicio, lo dejo.*, mantener, más tarde
    me lo (?:pienso|pensaré).*, me quedo.*, mejor (?:luego|más tarde|otro día), mejor me quedo.*, mejor no
    no (?:quiero|gracias|cancelar|borrar|eliminar|enviar|hacer|cambiar|volver|mostrar|salir|me interesa).*
    no es (?:para mí|lo mío|mi (?:estilo|talla)), no hace falta, no$, no\\W+gracias, ocultar, ok.? entendido, omitir
    otra vez será, otro día, prefiero (?:que )?no.*, pregúnta(?:me|dme).*, quedarme (?:aquí|donde estoy)
    quedarme como estoy, quizás? (?:luego|más tarde|otro día), quizás? en otra.*, recordármelo.*, regresar, saltar
    tal vez (?:luego|más tarde), todavía no, vale.? entendido, volver
    volver (?:al?|atrás|a l[oa]s?)(?! \\p{L}+[aei]r(?!\\p{L})), vuelve, ya no
    (?:conservar|mantener) (?:(?:mi|mis|la|el|los|las|esta|este) )*(?:cuenta|suscripción|plan|tarifa|pedido|reserva|cita|ajustes|cambios|borrador|versión|contrato|póliza)
    (?:seguir|continuar) comprando, (?:solo|sólo) (?:estoy )?mirando, ^continúa comprando, no.? (?:muchas )?gracias.*
    (?:cerrar|cierra) (?:(?:el|la|los|las|esta|este) )?(?:menú|ventana|diálogo|pestañas?|panel|vista|detalles|filtros?|mapa|buscador|búsqueda|calendario|galería|imagen|foto|vídeo|reproductor|notificación|mensaje|aviso|anuncio|nota|ayuda|lista|comentarios|carrito|cesta|leyenda|editor)$
    cerrar$`,
};
