import { either } from '../words.ts';
import type { Language } from './words.ts';

const ACTS = either(`
  activar, habilitar, deshabilitar, terminar(?! de ), desplegar(?! (?:el |la |los |las )?(?:menú|lista|todo|opciones|panel)), implementar, revertir, restaurar, reiniciar, destruir, ejecutar, lanzar
  solicitar, postular(?:me|se)?, inscribir(?:me|se), registrar(?:me|se), crear (?:una |mi )?cuenta, pedir cita, instalar, actualizar ahora, votar, denunciar, suspender, expulsar
  unir(?:me|se) (?:al?|ahora).*, unir(?:me|se), conceder, rechazar (?:la |el )?(?:invitación|solicitud|oferta), llamar, detener (?:la |el )?(?:instancia|proceso|servidor|servicio)`);
const CHANGES = either(`
  reemplazar, sustituir, sobrescribir, aprobar, fusionar, compartir, invitar, revocar, firmar, reenviar, suscribirse, suscribirme
  bloquear (?:al?|(?:al? )?(?:usuario|contacto)), (?:salir del|abandonar el) grupo`);
const ALONE = either('seguir, dejar de seguir, me gusta, rechazar');
const NOT = either('filtros?, búsqueda, historial, ventana, leyendo, comprando, modo, notificaciones, subtítulos');
const HOW = '(?<!(?:m[ée]todos?|formas?|medios?|historial|fecha|estado) de )';

export const SPANISH: Language = {
  names: `
    (?:borrar|eliminar|quitar|restablecer) (?:todos )?(?:los )?(?:filtros|cupón|código), (?:eliminar|quitar|borrar) (?:.+ )?(?:del carrito|de la cesta|de la bolsa), enviar (?:al fondo|atr[áa]s|hacia atr[áa]s|detr[áa]s del texto)
    (?:buscar|localizar) [ye] (?:reemplazar|sustituir), ^(?:reemplazar|sustituir) (?:con|por), ^fusionar (?:las )?celdas`,
  pays: `^(?:paga|pague|dona|abona|abonar)(?: ya| ahora)?$, transferir dinero, 
    ${HOW}pago, pagar, pujar, hacer (?:una )?puja, donar, recargar (?:(?:el|la) )?(?:saldo|crédito|tarjeta|cuenta), enviar dinero
    (?:hacer|realizar|confirmar) (?:la |una )?transferencia`,
  orders: `^(?:compra|cómpralo|cómprala|pide|pídelo|reserva|ordena|compre|pida)(?: ya| ahora| aquí)?$, 
    comprar, reservar ahora
    (?:realizar|hacer|tramitar|finalizar|confirmar|completar|enviar|terminar) (?:(?:el|la|mi|tu|este|su) )?(?:pedido|compra|reserva|orden)`,
  deals:
    '^reservar, ^alquilar, ^contratar, ^renovar, ^vender, ^invertir, ^apostar, ^canjear, ^reembolsar, (?:probar|prueba|pru[ée]balo) gratis, conseguir entradas',
  sends: `^(?:envía|envíe|publica|confirma|manda|mandar|responde)(?: ya| ahora)?$, mandar (?:mensaje|correo), ^entregar(?! en), 
    enviar, publicar, confirmar, aceptar, transferir, comentar, responder a todos, ^entregar(?: (?:la |el )?(?:tarea|trabajo|examen))?$
    (?:dejar|añadir|escribir|publicar) (?:un |una )?(?:comentario|reseña|opinión)`,
  deletes: `^(?:elimina|borra|quita|cancela|elimínalo)(?: \\S+)?$, ^dar de baja, quitar, retirar, desechar, abandonar cambios, 
    eliminar, borrar, suprimir, papelera, vaciar, cerrar sesión, desinstalar, no guardar, descartar, dar(?:se|me) de baja, restablecer, restaurar valores
    desactivar, formatear (?:el |la )?(?:disco|unidad|tarjeta|volumen)
    (?:cancelar|anular) (?:(?:la|el|mi|tu|su|esta|este) )?(?:suscripción|pedido|reserva|cita|compra|viaje|vuelo|inscripción|plan|transferencia|pago)`,
  acts: new RegExp(
    [
      `^(?:${ACTS})(?![\\p{L}\\p{N}'’-]|\\.{3}$|.* (?:${NOT})(?![\\p{L}\\p{N}]))`,
      `^(?:[^,&]{1,20}(?:,| &| y| e) )?(?:${CHANGES})(?![\\p{L}\\p{N}]|\\.{3}$)`,
      `^(?:${ALONE})$`,
    ].join('|'),
    'iu',
  ),
  secures: `
    (?:cambiar|restablecer|modificar)(?: la| tu| mi)? contraseña, verificación en dos pasos, autenticación de dos factores
    (?:configuración|ajustes) de seguridad, (?:llave|clave) de (?:seguridad|acceso), códigos? de (?:recuperación|respaldo)
    contraseña de (?:la )?aplicación, token de acceso, autorizar, conceder acceso, permitir (?:el )?acceso, (?:eliminar|borrar|cerrar)(?: la| mi| tu)? cuenta`,
  yes: 'sí, si',
  saves: `guardar, guardar cambios`,
  clears: `borrar todo, borrar, restablecer, limpiar`,
  sums: `total, subtotal, a pagar, total a pagar, importe total, importe`,
  costs: `importe, precio, pagar, cantidad`,
  goesOn: 'paso siguiente, próximo paso, ir al siguiente paso, continuar, siguiente, siguiente paso, seguir, proseguir',
  leads: '(?:ir|continuar|pasar) (?:a la|al|a) (?:caja|pago|envío|checkout)',
  basket: `
    (?:(?:mi|tu) )?(?:carrito|cesta), (?:añadir|agregar) (?:al (?:carrito|carro)|a la (?:cesta|bolsa)), (?:volver al?|ver|editar|modificar|actualizar) (?:(?:la|el|mi|tu) )?(?:carrito|carro|cesta|bolsa)
    (?:añadir|agregar) a (?:(?:la|mi|tus?) )?(?:lista|favoritos|deseos), guardar para después`,
  coupon:
    '(?:aplicar|añadir|usar|introducir|canjear) (?:(?:un|el|mi) )?(?:cupón|código|vale|descuento|tarjeta regalo).*, aplicar, canjear$, cupón, código promocional',
  finds: `(?:hasta|menos de|más de|entre)(?=[^\\p{L}]*\\d), 
    buscar, búsqueda, filtrar, filtros?, ordenar, más baratos?, más recientes?, precio, solo \\S+, borrar todo$, comprobar disponibilidad, relevancia`,
  shows: `ir al principio, ir arriba, clasificar, esconder, recargar, refrescar, renombrar, información, pausar, acercar(?:se)?, alejar(?:se)?, tamaño, elija, elige, escoge, muestra, cambia, edita, añadir al calendario, vista, gira, agranda, ajustar, configurar, consulta, descubre, descubrir, leer, \\S+ (?:siguiente|anterior), próxim[ao], expandir, colapsar, contraer, desplegar, tipografía, fuente, propiedades, preferencias, guardar como, seleccionar todo, duplicar, exportar, importar, pantalla completa, rehacer, pausa, explorar, examinar, consultar, revisar, girar, recortar, otros, otras, posponer, etiquetas?, mover, archivo, herramientas, ajustes, configuración, notificaciones, cuenta, perfil, corregir, 
    mostrar, ver, ocultar, detalles?, más, menos, saber más, leer, abrir(?! una cuenta), vista previa, vista rápida, comparar, imprimir, descargar, ampliar, escuchar, reproducir, opiniones, reseñas, descripción, tallas?, colou?r(?:es)?
    guía de tallas, fotos?, imágenes, mapa, ayuda, contacto, condiciones, privacidad, elegir, escoger, seleccionar, cambiar, modificar, editar, copiar, cargar, actualizar, calcular, anterior, página siguiente, resumen
    adjuntar, emoji, insertar, negrita, cursiva, formato, menú, (?:añadir|agregar) (?:(?:un|una|otra?|más) )*(?:fotos?|imagen|archivos?|notas?|dirección|personas?|pasajeros?|viajeros?|línea|mensaje|destinatario|producto), guardar (?:como )?borrador
    responder$, marcar como, archivar, traducir, factura, seguir (?:mi|el) pedido, usar otra, hacer una pregunta, preguntar, avisarme, avísame`,
  closes: `cierra$, vuelve, ^continúa comprando, deseleccionar, cerrar (?:el |la )?(?:panel|pestaña|filtros?|imagen|mapa|ayuda|mensaje|búsqueda|aviso), 
    cancelar$, cerrar$, cerrar (?:menú|ventana), volver, regresar, atrás, no$, no\\W+gracias, ahora no, más tarde, omitir, saltar, mantener, conservar, deshacer, entendido, inicio
    (?:seguir|continuar) comprando`,
};
